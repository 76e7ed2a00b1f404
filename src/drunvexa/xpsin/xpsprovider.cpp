#include "drunvexa/xpsin/xpsprovider.h"

#include "common/zip/zip.h"
#include "common/zip/zipsequence.h"
#include "controller/attempt.h"
#include "controller/streams/tempstore.h"
#include "controller/text/numbertext.h"

#include <map>

namespace DIZ {

// ---- What all providers do

// The content types may come in pieces between the parts that they describe.
CEDLString IXPSDocProvider::findContentType(const CEDLString& name) {
    for (;;) {
        CEDLString contentType = m_contentTypes.findContentType(name);
        if (!contentType.empty() || m_contentTypes.isComplete())
            return contentType;
        const auto readMore = [this] { return parseNextPiece(xpsContentTypesPartName, m_contentTypes).has_value(); };
        if (m_inputError ? attempt(readMore) : readMore())
            continue;
        if (!m_inputError)
            throwMissing(errMissingPart, xpsContentTypesPartName);
        // Many writers add them last, where a file that was cut off lacks them, or has only their beginning.
        m_contentTypes.assumeUsualTypes();
        return m_contentTypes.findContentType(name);
    }
}

CXPSInputPart IXPSDocProvider::getPart(const CEDLString& name) {
    CXPSInputPart part;
    part.name = name;
    openPart(part);
    if (!part)
        return part;
    part.contentType = findContentType(name);
    part.type = xpsPartTypeOf(part.contentType);
    if (part.type == ePartUntyped && !m_inputError)
        throwError(errContentType, name);
    if (part.type == ePartUntyped) // A damaged package may have lost what tells the kind of the part.
        part.stream = nullptr;
    return part;
}

CXPSInputPart IXPSDocProvider::getResourcePart(IEDLClassFactory* factory, const CEDLString& name) {
    CXPSInputPart part = getPart(name);
    if (part || !m_inputError)
        return part;
    part.contentType = findContentType(name);
    part.type = xpsPartTypeOf(part.contentType);
    if (part.type == ePartFont || part.type == ePartImage || part.type == ePartColorProfile)
        part.stream = createBytesStream(factory, "");
    return part;
}

std::optional<uint64_t> IXPSDocProvider::parseNextPiece(const CEDLString& name, CXPSPackageParser& reader) {
    const Piece piece = openPiece(name, reader.getPieceCount());
    if (!piece.stream)
        return std::nullopt;
    reader.parsePiece(piece.stream, piece.last);
    return piece.storedSize;
}

void IXPSDocProvider::throwMissing(EDLErrorCode code, const CEDLString& name) const {
    if (m_inputError)
        std::rethrow_exception(m_inputError);
    throwError(code, name);
}

IXPSDocProvider::Piece IXPSDocProvider::openPiece(const CEDLString& name, uint32_t) {
    CXPSInputPart part;
    part.name = name;
    openPart(part);
    return {part.stream, part.storedSize, true};
}

namespace {

ZipPiece splitMemberName(const CEDLString& key) { return parseZipPiece(key).value_or(ZipPiece{key, 0, true}); }

// ---- By the central directory

class CXPSFileProvider : public IXPSDocProvider {
public:
    static constexpr CClassID classID{0xda4e5c45, 0x3356450a, 0xbb84d2c0, 0xa0df155d};
    const CClassID& getClassID() const override { return classID; }
    eProviderType getProviderType() const override { return eRandomAccess; }

    bool init(CClassParams* params) override {
        const auto* data = dynamic_cast<Data*>(params);
        if (!data || !data->owner || !dynamicCast<IRAInputStream>(data->input) || m_data.input)
            return false;
        m_data = *data;
        return true;
    }
    std::set<CEDLString> listParts() override {
        openZip();
        std::set<CEDLString> parts;
        for (CEDLString name : m_zip->getEntryNames()) {
            stringToLower(name.insert(0, "/"));
            parts.emplace(splitMemberName(name).partKey);
        }
        return parts;
    }

private:
    void openZip() {
        if (m_zip)
            return;
        m_zip = IZip::openOrRepair(m_data.owner, dynamicCast<IRAInputStream>(m_data.input), &m_inputError);
        m_zip->setReadNotification(m_data.readNotification, m_data.readContext);
    }

    // An entry whose own header is damaged is lost, and the package can do without it. Whoever needs the part tells it.
    std::optional<ZipPart> openEntry(const CEDLString& name) {
        try {
            return m_zip->openPart(name);
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errInvalidZip)
                throw;
            if (!m_inputError)
                m_inputError = std::current_exception();
            return std::nullopt;
        }
    }

    void openPart(CXPSInputPart& part) override {
        openZip();
        // Entries should be named with percent-encoding, but not every writer knows.
        std::optional<ZipPart> found = openEntry(part.name);
        if (!found && part.name.find('%') != part.name.npos)
            found = openEntry(xpsDecodePercents(part.name));
        if (!found)
            return;
        part.size = found->size;
        part.storedSize = found->storedSize;
        part.stream = found->stream;
    }

    Data m_data;
    shared_ptr<IZip> m_zip;
};

// The reader itself walks a package along its relationships; with this provider it insists on finding a page.
class CXPSProvider : public CXPSFileProvider {
public:
    static constexpr CClassID classID{0x4fc69b4c, 0xa7264aad, 0xb4e51cd5, 0x785a9376};
    const CClassID& getClassID() const override { return classID; }
    eProviderType getProviderType() const override { return eRelationshipWalk; }
};

// ---- From start to end

// Members are spooled to the temporary store until the one that is wanted has come, or the input has ended.
class CXPSStreamProvider : public IXPSDocProvider {
public:
    static constexpr CClassID classID{0x0ef19f95, 0x52bf4448, 0x89b56cf6, 0x6150e299};
    const CClassID& getClassID() const override { return classID; }
    eProviderType getProviderType() const override { return eSequential; }

    bool init(CClassParams* params) override {
        const auto* data = dynamic_cast<Data*>(params);
        if (!data || !data->owner || !data->input || m_factory)
            return false;
        m_factory = data->owner->getFactory();
        m_input.emplace(data->owner, data->input);
        return true;
    }
    std::set<CEDLString> listParts() override {
        while (spoolMember()) {
        }
        std::set<CEDLString> parts;
        for (const auto& [place, member] : m_members)
            parts.insert(place.first);
        return parts;
    }

private:
    struct Member {
        ZipSpooledMember bytes;
        bool last;
    };

    // Returns false at the end of the input. The parts that came before a fault in it can still be used. But if the
    // stream or the temporary store has failed, the package may be sound, and every call throws that error.
    bool spoolMember() {
        if (m_input && m_inputError)
            std::rethrow_exception(m_inputError);
        std::optional<ZipSpooledMember> member;
        try {
            member = m_input ? m_input->next() : std::nullopt;
        } catch (const IEDLError& error) {
            m_inputError = std::current_exception();
            if (error.getErrorCode() != errInvalidZip)
                throw;
            reportLoss(lossZipCutOff);
        }
        if (!member) {
            m_input.reset();
            return false;
        }
        const CEDLString key = xpsPartKey(member->entry.name);
        const ZipPiece piece = splitMemberName(key);
        m_members.try_emplace({CEDLString(piece.partKey), piece.number}, Member{std::move(*member), piece.last});
        return true;
    }

    const Member* awaitMember(const CEDLString& name, uint32_t number) {
        const std::pair key(xpsPartKey(name), number);
        while (!m_members.contains(key))
            if (!spoolMember())
                return nullptr;
        return &m_members.at(key);
    }

    Piece openPiece(const CEDLString& name, uint32_t number) override {
        const Member* member = awaitMember(name, number);
        if (!member)
            return {};
        return {member->bytes.createStream(m_factory), member->bytes.entry.storedSize, member->last};
    }

    void openPart(CXPSInputPart& part) override {
        CEDLVector<shared_ptr<IInputStream>> pieces;
        const Member* member = nullptr;
        do {
            member = awaitMember(part.name, pieces.size());
            if (member) {
                pieces.push_back(member->bytes.createStream(m_factory));
                part.size += member->bytes.entry.size;
                part.storedSize += member->bytes.entry.storedSize;
            }
        } while (member && !member->last);
        // Where the input has ended too early, the last pieces may be lost.
        if (pieces.empty() || (!member && !m_inputError))
            return;
        part.stream = pieces.size() == 1 ? pieces[0] : IInputStream::createComposite(m_factory, pieces);
    }

    IEDLClassFactory* m_factory = nullptr;
    std::optional<CZipSequence> m_input;                         // until it has ended
    std::map<std::pair<CEDLString, uint32_t>, Member> m_members; // by the part's key and the piece's number
};

template<class Provider> void registerProvider(IEDLClassFactory& factory, const char* name) {
    factory.registerCreateFunction(Provider::classID, createClass<Provider>);
    factory.registerClassName(name, Provider::classID, true);
}

} // namespace

void registerXPSProviders(IEDLClassFactory& factory) {
    registerProvider<CXPSProvider>(factory, "xps");
    registerProvider<CXPSFileProvider>(factory, "xpsfile");
    registerProvider<CXPSStreamProvider>(factory, "xpsstream");
}

} // namespace DIZ
