// Rearranges the coefficients of JPEG files, so that nothing is compressed again.
#include "common/libpack/imagecodec.h"
#include "common/libpack/jpegcoefficients.h"
#include "common/libpack/jpegstreams.h"
#include "common/libpack/sequentialjpeg.h"
#include "controller/attempt.h"
#include "controller/edllock.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

namespace DIZ {

namespace {

struct JPEGErrors : jpeg_error_mgr {
    JPEGErrors() : jpeg_error_mgr() {
        // jpeg_std_error fills in the standard callbacks, so it has to come before the three that
        // are replaced.
        jpeg_std_error(this);
        error_exit = jpegError<errImageDecode>;
        output_message = jpegMessage;
        emit_message = jpegWarning;
    }
};

// A file, open at its header.
struct JPEGInput : jpeg_decompress_struct {
    explicit JPEGInput(IInputStream& file) : jpeg_decompress_struct(), m_source(file) {
        // The library may report an error while it creates the object, so err is set first.
        // Creating clears most other fields, so source and progress would be lost if they were set
        // earlier.
        err = &m_errors;
        jpeg_create_decompress(this);
        client_data = &m_isDamaged;
        src = &m_source;
        progress = &m_limit;
        keepMarkers(*this);
        try {
            jpeg_read_header(this, TRUE);
        } catch (...) {
            // The destructor doesn't run for an object whose constructor throws, so the library's
            // memory is given back here.
            jpeg_destroy_decompress(this);
            throw;
        }
    }
    ~JPEGInput() { jpeg_destroy_decompress(this); }

    // Call this before the coefficients are read. Huge ones go to the store, and the output has to find them there.
    void keepIn(const shared_ptr<IEDLTempStore>& store, uint64_t mostInMemory, jpeg_compress_struct& output) {
        uint64_t blocks = 0;
        for (int i = 0; i < num_components; ++i)
            blocks += uint64_t(comp_info[i].width_in_blocks) * comp_info[i].height_in_blocks;
        if (blocks * sizeof(JBLOCK) <= mostInMemory)
            return;
        m_stored.emplace(store);
        CStoredCoefficients::giveAccess(*mem);
        CStoredCoefficients::giveAccess(*output.mem);
        // jpeg_read_coefficients asks for its arrays through this pointer. A plain function
        // pointer can't capture anything, so the lambda gets back to the JPEGInput from the
        // library's struct, which is its base.
        mem->request_virt_barray = [](j_common_ptr jpeg, int, boolean, JDIMENSION blocksPerRow, JDIMENSION rows,
                                      JDIMENSION mostRowsAtOnce) {
            auto& input = static_cast<JPEGInput&>(*reinterpret_cast<j_decompress_ptr>(jpeg));
            return input.m_stored->createArray(blocksPerRow, rows, mostRowsAtOnce);
        };
    }

    // Tells whether the file is sound, and has the last scans of all coefficients: the library smooths other images,
    // which it can't tell from a copy.
    bool isWhole() const {
        // For each coefficient, coef_bits holds the number of low bits still to come: 0 when it is
        // complete, and -1 when no scan has brought it.
        const auto isComplete = [](const int(&bits)[DCTSIZE2]) {
            return std::all_of(std::begin(bits), std::end(bits), [](int missing) { return missing == 0; });
        };
        // Ask this after jpeg_read_coefficients, as the flag and coef_bits tell only of what has
        // been read so far.
        return !m_isDamaged && (!progressive_mode || std::all_of(coef_bits, coef_bits + num_components, isComplete));
    }
    bool isStored() const { return m_stored.has_value(); }

private:
    JPEGErrors m_errors;
    JPEGSource m_source;
    JPEGScanLimit m_limit;
    std::optional<CStoredCoefficients> m_stored; // if they don't lie in memory
    bool m_isDamaged = false;
};

struct JPEGOutput : jpeg_compress_struct {
    explicit JPEGOutput(IOutputStream& file) : jpeg_compress_struct(), m_target(file) {
        err = &m_errors;
        m_errors.emit_message = [](j_common_ptr, int) {};
        jpeg_create_compress(this);
        dest = &m_target;
    }
    ~JPEGOutput() { jpeg_destroy_compress(this); }

    // Sizes, tables and colours.
    void describeLike(JPEGInput& file) {
        // This also sets defaults, among them the two flags below by colour space, so they have to
        // follow it.
        jpeg_copy_critical_parameters(&file, this);
        write_JFIF_header = file.saw_JFIF_marker;
        write_Adobe_marker = file.saw_Adobe_marker;
    }

private:
    JPEGErrors m_errors;
    JPEGTarget m_target;
};

// Writes the same coefficients and markers as one scan. Returns false when the file isn't whole, and had better be read
// as it is. That takes too much memory where the coefficients lie in the store.
bool copySequentially(IInputStream& file, IOutputStream& copy, const shared_ptr<IEDLTempStore>& store,
                      uint64_t mostInMemory, bool& isDamaged) {
    JPEGInput in(file);
    // The output reads arrays that belong to `in`. Declared second, it is destroyed first, while
    // they are still there.
    JPEGOutput out(copy);
    in.keepIn(store, mostInMemory, out);
    jvirt_barray_ptr* const coefficients = jpeg_read_coefficients(&in);
    isDamaged = !in.isWhole();
    // Nothing has been written yet, so giving up here leaves no half of a file. A stored image
    // goes on, and gives a copy although isDamaged is true.
    if (isDamaged && !in.isStored())
        return false;
    out.describeLike(in);
    // This begins the file, and jpeg_finish_compress writes the frame and the coefficients, so the
    // markers have to come between the two. No scan script is set, so all components go into one
    // scan.
    jpeg_write_coefficients(&out, coefficients);
    for (jpeg_saved_marker_ptr marker = in.marker_list; marker; marker = marker->next)
        jpeg_write_marker(&out, marker->marker, marker->data, marker->data_length);
    jpeg_finish_compress(&out);
    return true;
}

// The coefficients are quantized, so they can be moved to another file only if they mean the same
// there. Tables are compared by their values and not by their numbers, since a component may name
// another slot in each file.
bool haveSameCoding(const JPEGInput& a, const JPEGOutput& b) {
    if (a.num_components != b.num_components || a.jpeg_color_space != b.jpeg_color_space ||
        a.saw_Adobe_marker != b.write_Adobe_marker)
        return false;
    for (int i = 0; i < a.num_components; ++i) {
        const jpeg_component_info &x = a.comp_info[i], &y = b.comp_info[i];
        const JQUANT_TBL *const left = a.quant_tbl_ptrs[x.quant_tbl_no], *const right =
                                                                             b.quant_tbl_ptrs[y.quant_tbl_no];
        if (x.h_samp_factor != y.h_samp_factor || x.v_samp_factor != y.v_samp_factor || !left || !right ||
            !std::ranges::equal(left->quantval, right->quantval))
            return false;
    }
    return true;
}

class CSequentialJPEG : public ISequentialJPEG {
public:
    CSequentialJPEG(const shared_ptr<IEDLTempStore>& store, uint64_t mostInMemory)
        : m_store(store), m_mostInMemory(mostInMemory) {}

    // The first call makes the copy; later ones only open new readers of it, whatever `file` they
    // pass. m_tried is set before the work, so a failure isn't repeated, and later calls answer
    // null at once.
    shared_ptr<IInputStream> createReader(const shared_ptr<IInputStream>& file) override {
        CEDLLock lock(m_lock);
        if (!std::exchange(m_tried, true)) {
            const auto copy = m_store->createTempObject();
            const auto writer = copy->createWriter();
            writer->open();
            bool isWhole = false;
            attempt([&] {
                isWhole = copySequentially(*file, *writer, m_store, m_mostInMemory, m_isDamaged) && writer->flush();
            });
            if (isWhole)
                m_copy = copy;
        }
        return m_copy ? m_copy->createReader(true) : nullptr;
    }
    bool isDamaged() override {
        CEDLLock lock(m_lock);
        return m_isDamaged;
    }

private:
    const shared_ptr<IEDLTempStore> m_store;
    const uint64_t m_mostInMemory;
    CEDLCriticalSection m_lock; // guards what follows
    bool m_tried = false, m_isDamaged = false;
    shared_ptr<IEDLTempStoreObject> m_copy; // null: not made, or the file is damaged
};

} // namespace

// Copies the blocks of all parts into arrays for the whole image, and compresses these only at the
// end. So when a part is damaged, lies off the grid of units or is coded unlike the first, it
// returns false before compression has begun.
bool joinJPEGData(std::vector<CJPEGPart> parts, uint32_t width, uint32_t height,
                  const shared_ptr<IOutputStream>& file) {
    std::ranges::sort(parts, {}, &CJPEGPart::y); // The library fills its arrays from the top.
    JPEGOutput out(*file);
    std::array<jvirt_barray_ptr, MAX_COMPONENTS> whole = {};
    std::vector<std::pair<int, std::vector<JOCTET>>> markers;
    for (const CJPEGPart& part : parts) {
        JPEGInput in(*part.data);
        const uint32_t unitWidth = uint32_t(in.max_h_samp_factor) * DCTSIZE,
                       unitHeight = uint32_t(in.max_v_samp_factor) * DCTSIZE;
        if (!whole[0]) {
            out.describeLike(in);
            out.image_width = width;
            out.image_height = height;
            for (int i = 0; i < in.num_components; ++i) {
                const auto across = uint32_t(in.comp_info[i].h_samp_factor),
                           down = uint32_t(in.comp_info[i].v_samp_factor);
                // Sizes are rounded up to whole units: 100 pixels in units of 16 make 7, so a
                // component with factor 2 gets 14 blocks across. TRUE clears the blocks, as no
                // part fills the padding behind the edge.
                whole[size_t(i)] = out.mem->request_virt_barray(reinterpret_cast<j_common_ptr>(&out), JPOOL_IMAGE, TRUE,
                                                                (width + unitWidth - 1) / unitWidth * across,
                                                                (height + unitHeight - 1) / unitHeight * down, down);
            }
            out.mem->realize_virt_arrays(reinterpret_cast<j_common_ptr>(&out));
            // Only the first part's markers are kept. They are copied because marker_list goes
            // away with `in` at the end of this round.
            for (jpeg_saved_marker_ptr marker = in.marker_list; marker; marker = marker->next)
                markers.push_back({marker->marker, {marker->data, marker->data + marker->data_length}});
        }
        // Only the last blocks of the image may be filled up.
        const uint32_t right = part.x + in.image_width, bottom = part.y + in.image_height;
        // With units of 16 and a width of 100, a part from 48 to 100 fits, because it ends at the
        // edge. One from 0 to 40 doesn't, because 40 % 16 is 8.
        if (!haveSameCoding(in, out) || part.x % unitWidth || part.y % unitHeight || right > width || bottom > height ||
            (right < width && right % unitWidth) || (bottom < height && bottom % unitHeight))
            return false;
        jvirt_barray_ptr* const coefficients = jpeg_read_coefficients(&in);
        if (!in.isWhole())
            return false;
        for (int i = 0; i < in.num_components; ++i) {
            const jpeg_component_info& component = in.comp_info[i];
            // The division is exact, as part.x and part.y lie on units. At x = 48 with units of
            // 16, factor 2 gives column 6 and factor 1 gives column 3.
            const uint32_t column = part.x * uint32_t(component.h_samp_factor) / unitWidth,
                           row = part.y * uint32_t(component.v_samp_factor) / unitHeight;
            for (uint32_t y = 0; y < component.height_in_blocks; ++y) {
                JBLOCKROW from =
                    *in.mem->access_virt_barray(reinterpret_cast<j_common_ptr>(&in), coefficients[i], y, 1, FALSE);
                // TRUE announces a write. The library refuses one that skips rows which were not
                // filled before, so the parts may leave no gap above them.
                JBLOCKROW to = *out.mem->access_virt_barray(reinterpret_cast<j_common_ptr>(&out), whole[size_t(i)],
                                                            row + y, 1, TRUE);
                std::memcpy(to + column, from, component.width_in_blocks * sizeof(JBLOCK));
            }
        }
    }
    // Has the library find Huffman tables that fit the joined image. describeLike sets defaults,
    // so this has to come after it.
    out.optimize_coding = TRUE;
    jpeg_write_coefficients(&out, whole.data());
    for (const auto& [marker, data] : markers)
        jpeg_write_marker(&out, marker, data.data(), unsigned(data.size()));
    jpeg_finish_compress(&out);
    return true;
}

shared_ptr<ISequentialJPEG> createSequentialJPEG(const shared_ptr<IEDLTempStore>& store, uint64_t mostInMemory) {
    return new CRCObjectSingle<CSequentialJPEG>(store, mostInMemory);
}

} // namespace DIZ
