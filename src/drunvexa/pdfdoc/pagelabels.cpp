/*
 * Page labels are held as a map from the first page of each range to its label, filled once from a
 * number tree and written back as a compact /Nums array. The public methods call load() before
 * they touch the map, so what a caller sets takes precedence over what the store holds. A page's
 * label is derived from the range that covers it.
 */
#include "drunvexa/pdfdoc/pagelabels.h"

#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <algorithm>
#include <map>
#include <utility>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The position in this table is the ePageLabelStyle value, for reading and for writing, so the
// order must match the enum.
constexpr const char* styleNames[] = {"", "D", "R", "r", "A", "a"};

class CPageLabels : public IPageLabels, public CObjectStoreDictImplementation {
public:
    // Without a store there is nothing to read, so the set counts as loaded from the start.
    CPageLabels(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store)
        : m_classFactory(factory), m_loaded(!store) {
        if (store)
            setFactoryAndStore(factory, store);
    }

    void setPageLabel(uint32_t page, const shared_ptr<IPageLabel>& label) override {
        if (!label)
            throwError(errBadArguments);
        // The store must be read before the entry is set, or a later load() would overwrite it.
        // load() itself ends up here through addPageLabel(), and then returns at once.
        load();
        m_labels[page] = label;
    }

    shared_ptr<IPageLabel> getPageLabel(uint32_t page) override {
        load();
        // This finds the first range that begins after the page, so the one before it covers the
        // page. With ranges at 0 and 4, page 6 belongs to the one at 4, and a start value of 1
        // there gives 1 + 6 - 4 = 3.
        auto next = m_labels.upper_bound(page);
        if (next == m_labels.begin())
            return nullptr;
        const auto& [first, stored] = *--next;
        const shared_ptr<IPageLabel> label = stored->clone();
        // The sum is made in 64 bits and capped, as a large start value plus the distance could
        // exceed int32_t.
        label->setStartValue(int32_t(std::min<int64_t>(int64_t(stored->getStartValue()) + page - first, INT32_MAX)));
        return label;
    }

    shared_ptr<IPDFDictionary> getPageLabelsDictionary() override {
        load();
        if (m_labels.empty())
            return nullptr;
        // A /PageLabels tree must have an entry for page 0. The one added here stays in the map,
        // so getPageLabel() finds it from then on.
        if (!m_labels.contains(0)) {
            m_labels[0] = IPageLabel::create();
            m_labels[0]->setStyle(ePageLabelDecimal);
        }
        const shared_ptr<IPDFArray> numbers = IPDFArray::create(0);
        const IPageLabel* range = nullptr; // the last that was written
        uint32_t rangeStart = 0;
        for (const auto& [page, label] : m_labels) {
            // A decimal range at page 0 that starts with 1 already gives page 5 the number 6, so a
            // decimal label at page 5 with start value 6 and the same prefix is left out. The
            // comparison is always with the last range written, not with the last label seen.
            if (range && continues(*range, page - rangeStart, *label))
                continue;
            numbers->append(IPDFInteger::create(int32_t(page)));
            numbers->append(toDictionary(*label));
            range = label.get();
            rangeStart = page;
        }
        // Two items are a single pair of page and label. Plain decimal numbers from 1 are what
        // viewers show without any labels.
        if (numbers->getLength() == 2 && range->getStyle() == ePageLabelDecimal && range->getPrefix().empty() &&
            range->getStartValue() == 1)
            return nullptr;
        const shared_ptr<IPDFDictionary> dictionary = IPDFDictionary::create(m_classFactory);
        dictionary->put("Nums", numbers);
        return dictionary;
    }

private:
    void load() {
        // The flag is set before the walk, because setPageLabel() calls load() again for each
        // label that is read.
        if (std::exchange(m_loaded, true))
            return;
        walkNumberTree(getDictionary(), [this](int32_t first, const shared_ptr<IPDFObject>& value) {
            // A negative key would become a huge page number in the cast.
            if (first >= 0)
                addPageLabel(uint32_t(first), asDictionary(value));
        });
    }
    // A label that no viewer could show is left out.
    void addPageLabel(uint32_t page, const shared_ptr<IPDFDictionary>& dictionary) {
        if (!dictionary)
            return;
        const shared_ptr<IPageLabel> label = IPageLabel::create();
        // Without /S the label keeps the style it was created with, but an unknown style name
        // discards the whole label, and the range before it then goes on.
        if (const auto name = dynamicCast<IPDFName>(getObject("S", dictionary))) {
            const auto style = std::find(styleNames + 1, std::end(styleNames), name->getValue());
            if (style == std::end(styleNames)) {
                dizDebugMessage("DrunVexa::CPageLabels::addPageLabel", "Invalid Page label style");
                return;
            }
            label->setStyle(ePageLabelStyle(style - styleNames));
        }
        label->setPrefix(readText(getObject("P", dictionary)));
        const int32_t start = getInteger("St", 1, dictionary);
        if (start < 1) {
            dizDebugMessage("DrunVexa::CPageLabels::addPageLabel", "Invalid Page label number");
            return;
        }
        label->setStartValue(start);
        setPageLabel(page, label);
    }
    // Labels without a style show no number, so their start values don't matter here.
    static bool continues(const IPageLabel& range, uint32_t distance, const IPageLabel& label) {
        return range.getStyle() == label.getStyle() && range.getPrefix() == label.getPrefix() &&
               (label.getStyle() == ePageLabelNone ||
                int64_t(range.getStartValue()) + distance == label.getStartValue());
    }
    shared_ptr<IPDFDictionary> toDictionary(const IPageLabel& label) const {
        const shared_ptr<IPDFDictionary> dictionary = IPDFDictionary::create(m_classFactory);
        if (label.getStyle() != ePageLabelNone) {
            dictionary->put("S", IPDFName::create(m_classFactory, styleNames[label.getStyle()]));
            // 1 is the default of /St, and without a style there is no number to start.
            if (label.getStartValue() != 1)
                dictionary->put("St", IPDFInteger::create(label.getStartValue()));
        }
        if (!label.getPrefix().empty())
            dictionary->put("P", IPDFString::createTextString(label.getPrefix()));
        return dictionary;
    }

    IEDLClassFactory* const m_classFactory;
    std::map<uint32_t, shared_ptr<IPageLabel>> m_labels; // by the first page of their range
    bool m_loaded;
};

} // namespace

shared_ptr<IPageLabels> IPageLabels::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store) {
    if (!factory)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPageLabels>(factory, store);
}

} // namespace DrunVexa
