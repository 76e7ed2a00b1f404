/*
 * Makes ICC profile resources from streams and answers questions about them. Creation settles the
 * profile's length, measuring the stream if the caller gives none, and hands name, stream and
 * length to the class factory. Each query goes through one private method that gets the opened
 * profile from the colour manager.
 */
#include "dom/resources/domiccprofile.h"

#include "common/libcmm/colormanager.h"
#include "controller/values/edlbuffer.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolorspace.h"
#include "dom/domregister.h"

namespace DIZ {

namespace {

class CDOMICCProfile : public CDOMResourceImpl<IDOMICCProfile> {
public:
    const CClassID& getClassID() const override { return classid::CDOMICCProfile; }
    bool hash(uint64_t& state) override { return hashResource(state); }

    void getVersion(uint8_t& major, uint8_t& minor) override { open()->getVersion(major, minor); }
    uint32_t getDeviceClass() override { return open()->getDeviceClass(); }
    uint32_t getColorSpaceSignature() override { return open()->getColorSpace(); }
    uint32_t getPCS() override { return open()->getPCS(); }
    bool isIntentSupported(eRenderingIntent intent, bool asInput) override {
        return open()->isIntentSupported(intent, asInput);
    }
    CEDLString getDescription() override { return open()->getDescription(); }

private:
    // The colour manager keeps it for the next question.
    shared_ptr<CLcmsProfile> open() {
        if (!m_factory)
            throwError(errUndefined);
        // The manager is asked for the profile of a colour space, so this resource is first
        // wrapped in one.
        auto space = IDOMColorSpaceICCBased::create(m_factory, this);
        return IColorManager::create(m_factory)->getProfileForSpace(space);
    }
};

} // namespace

shared_ptr<IDOMICCProfile> IDOMICCProfile::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& stream,
                                                  int64_t length, const CEDLString& name) {
    if (!factory || !stream)
        throwError(errBadArguments);
    // A negative length counts as unknown too.
    if (length <= 0) {
        auto source = dynamicCast<IRAInputStream>(stream);
        if (!stream->tryOpen())
            throwError(errGeneral, "Unable to open ICC profile stream");
        if (source) {
            length = source->getLength();
        } else {
            length = 0;
            constexpr int32_t step = 1 << 20;
            // A skip may cover less than a step, so the loop runs until one returns 0 or less.
            // With full steps, 2,500,000 bytes add up as 1,048,576, 1,048,576 and 402,848.
            for (int64_t skipped = stream->skip(step); skipped > 0; skipped = stream->skip(step))
                length += skipped;
        }
        // The stream was opened only to be measured.
        stream->close();
        // An empty stream ends here, so no profile is made with length 0.
        if (length <= 0)
            throwError(errGeneral, "Unable to determine profile length");
    }
    Data data;
    data.name = name;
    data.stream = stream;
    data.length = length;
    auto profile = createInstance<IDOMICCProfile>(factory, classid::CDOMICCProfile, &data);
    if (!profile)
        throwError(errCreateDOMObject);
    return profile;
}

CDOMClasses iccProfileClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMICCProfile, createWithRecord<CDOMICCProfile>}};
    return rows;
}

} // namespace DIZ
