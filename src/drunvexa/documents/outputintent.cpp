/*
 * Holds the data of an output intent, which can't be changed through this class once it is built.
 * The constructor fills in a missing colour profile from an embedded file among the data's URLs. A
 * clone goes through create again with the finished data, so a profile that was found is taken
 * over and not read twice.
 */
#include "drunvexa/outputintent.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/values/filespec.h"
#include "dom/resources/domiccprofile.h"

using namespace DIZ;

namespace DrunVexa {

IOutputIntent::Data::Data() = default;
IOutputIntent::Data::Data(const Data&) = default;
IOutputIntent::Data::~Data() = default;

namespace {

class COutputIntent : public IOutputIntent {
public:
    COutputIntent(const shared_ptr<IDrunVexa>& root, const Data& data) : m_root(root), m_data(data) {
        if (m_data.destOutputProfile)
            return;
        for (const shared_ptr<IFileSpec>& url : m_data.urls) {
            const shared_ptr<IFileSpecAsEmbeddedData> file = dynamicCast<IFileSpecAsEmbeddedData>(url);
            if (!file)
                continue;
            if (const shared_ptr<IInputStream> stream = dynamicCast<IInputStream>(file->getStream()))
                m_data.destOutputProfile = IDOMICCProfile::create(m_root.get(), stream);
            // The first embedded file decides, even if its stream can't be used as input; the
            // profile then stays null.
            break;
        }
    }

    shared_ptr<IOutputIntent> clone() const override { return create(m_root, m_data); }
    const Data& getData() const override { return m_data; }

private:
    shared_ptr<IDrunVexa> m_root;
    Data m_data;
};

} // namespace

shared_ptr<IOutputIntent> IOutputIntent::create(const shared_ptr<IDrunVexa>& root, const Data& data) {
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<COutputIntent>(root, data);
}

} // namespace DrunVexa
