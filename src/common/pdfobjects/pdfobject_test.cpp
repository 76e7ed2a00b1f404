/*
 * Builds PDF values through their static create methods and checks what can be seen from outside:
 * type, hash, PostScript text, converted numbers and error codes. Equal hashes stand for equal
 * content, while comparing pointers and calling containsObject test for the very same object. The
 * fixture adds two helpers to the stream tests, one that turns a value into its PostScript and one
 * that makes names through the factory. Each test makes its own values, so the order of the tests
 * doesn't matter.
 */
#include "common/pdfobjects/pdfobject.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/streams/teststreams.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

class PDFObjects : public StreamTest {
protected:
    // Writing leaves the position behind the last byte, and readOn reads from the current
    // position, so without the seek the result would lack the text just written.
    CEDLString postScript(const shared_ptr<IPDFObject>& object) {
        auto output = growingMemory();
        object->writePostScript(output);
        output->seek(0);
        return readOn(*output);
    }
    shared_ptr<IPDFName> name(const char* text) { return IPDFName::create(factory, text); }
};

TEST_F(PDFObjects, containersGiveBackWhatTheyTook) {
    auto dictionary = IPDFDictionary::create(factory);
    const shared_ptr<IPDFObject> values[] = {
        IPDFInteger::create(-1),
        IPDFInteger::create(INT32_MIN),
        IPDFBoolean::create(true),
        IPDFReal::create(1.5),
        IPDFReal::create(0.1),
        IPDFReal::create(-0.0),
        IPDFNull::create(),
        IPDFReference::create({12, 0}),
        IPDFReference::create({UINT32_MAX, UINT32_MAX}),
        IPDFFarReference::create({5, 6, {7, 8}}),
        IPDFOperator::create("roll"),
        IPDFString::create("(a\\b)\xE9", true),
        name("Type"),
        name("a b"),
        dictionary,
        IPDFArray::create(3, true),
    };
    auto array = IPDFArray::create(0);
    for (const auto& value : values) {
        array->append(value);
        // The key comes from the type's number, so a later value of the same type replaces the
        // earlier one: K0 first holds -1 and then INT32_MIN. The dictionary is itself among the
        // values and must not hold itself, so an integer goes in instead.
        dictionary->put("K" + std::to_string(value->getType()), value == dictionary ? values[0] : value);
        auto back = array->get(array->getLength() - 1);
        EXPECT_EQ(back->getType(), value->getType());
        EXPECT_EQ(array->getType(array->getLength() - 1), value->getType());
        EXPECT_EQ(back->hash(), value->hash()) << value->getType();
        EXPECT_EQ(back->hasReferences(), value->hasReferences());
    }
    EXPECT_TRUE(array->hasReferences());
    EXPECT_TRUE(array->containsObject(dictionary));
    // The deep copy has equal content but is another container, and the search goes by identity.
    EXPECT_FALSE(array->containsObject(dictionary->deepCopy()));
    EXPECT_EQ(array->deepCopy()->hash(), array->hash());
    EXPECT_EQ(dictionary->clone()->hash(), dictionary->hash());
}

// Copies of long arrays share what nobody has changed.
TEST_F(PDFObjects, aChangeReachesNoCopy) {
    const auto pairOf = [](const shared_ptr<IPDFObject>& array, uint32_t index) {
        return dynamicCast<IPDFArray>(static_cast<IPDFArray&>(*array).get(index));
    };
    // The first round changes the outer array itself. The second changes an array inside it, which
    // a copy sharing its inner containers would feel too.
    for (const bool hasPairs : {false, true}) {
        const auto array = IPDFArray::create(0);
        for (int i = 0; i < 50; ++i)
            array->append(hasPairs ? shared_ptr<IPDFObject>(IPDFArray::create({IPDFInteger::create(i)}))
                                   : shared_ptr<IPDFObject>(IPDFInteger::create(i)));
        const uint64_t before = array->hash();
        // The last copy is a clone, which shares its inner arrays with its source. That source is
        // a temporary deep copy, so no other entry of this list sees a change made through the
        // clone.
        const shared_ptr<IPDFObject> copies[] = {array, array->deepCopy(), array->deepCopy()->deepCopy(),
                                                 array->deepCopy()->clone()};
        for (const shared_ptr<IPDFObject>& changed : copies) {
            // Taken before the change, this copy must keep the first hash. As it is made from an
            // array whose neighbours in the list were already changed, it also shows that none of
            // those changes got through.
            const shared_ptr<IPDFObject> other = changed->deepCopy();
            if (hasPairs)
                pairOf(changed, 7)->append(IPDFInteger::create(1));
            else
                static_cast<IPDFArray&>(*changed).set(7, IPDFInteger::create(1));
            // Element 7 has gone from 7 to 1, or from [7] to [7 1], and the outer hash must show
            // either.
            EXPECT_NE(changed->hash(), before);
            EXPECT_EQ(other->hash(), before);
        }
        if (hasPairs) { // a shallow copy has the very same pairs
            EXPECT_EQ(pairOf(copies[3], 7), pairOf(copies[3]->clone(), 7));
            EXPECT_TRUE(static_cast<IPDFArray&>(*copies[3]).containsObject(pairOf(copies[3], 7)));
        }
    }
}

TEST_F(PDFObjects, numbersConvertWhereNothingIsLost) {
    int32_t integer = 7;
    float real = 7;
    EXPECT_TRUE(IPDFReal::create(2147483647.0)->getInt(integer));
    EXPECT_EQ(integer, INT32_MAX);
    EXPECT_FALSE(IPDFReal::create(2147483648.0)->getInt(integer));
    EXPECT_FALSE(IPDFReal::create(1.5)->getInt(integer));
    // A float has 24 significant bits, so 16777216, which is 2^24, converts exactly, but the next
    // integer would be rounded and is refused.
    EXPECT_TRUE(IPDFInteger::create(16777216)->getFloat(real));
    EXPECT_FALSE(IPDFInteger::create(16777217)->getFloat(real));
    // The largest finite float is about 3.4e38.
    EXPECT_FALSE(IPDFReal::create(1e39)->getFloat(real));
    EXPECT_EQ(IPDFObject::createNumber(3)->getType(), ePDFInteger);
    EXPECT_EQ(IPDFObject::createNumber(3.5)->getType(), ePDFReal);
    EXPECT_EQ(IPDFObject::createNumber(std::nan(""))->getType(), ePDFReal);
}

TEST_F(PDFObjects, textIsReadAsTheFlagsSay) {
    EXPECT_EQ(IPDFString::createTextString("abc")->getValue(), "abc");
    // Alpha has no place in PDFDocEncoding, so the text becomes big-endian UTF-16 behind the byte
    // order mark FE FF, with 03 B1 for U+03B1.
    EXPECT_EQ(IPDFString::createTextString("\u03b1")->getValue(), CEDLString("\xFE\xFF\x03\xB1"));
    EXPECT_EQ(IPDFString::createTextString("\u03b1")->getTextString(), "\u03b1");
    EXPECT_EQ(IPDFString::create("\xEF\xBB\xBF\u03b1", false, true)->getTextString(), "\u03b1");
    EXPECT_FALSE(IPDFString::create("\xEF\xBB\xBF\u03b1")->isUTF8());
    // The length is given because the bytes contain a zero, where a C string would end. 00 61 is
    // "a", and D8 3D is a high surrogate without its partner, so it becomes U+FFFD.
    EXPECT_EQ(IPDFString::create({"\xFE\xFF\0a\xD8\x3D", 6})->getTextString(), "a\uFFFD");
    EXPECT_EQ(errorOf([] { IPDFString::createTextString("\xFF"); }), errInvalidUnicode);
}

TEST_F(PDFObjects, postScriptRebuildsTheValue) {
    EXPECT_EQ(postScript(IPDFName::createUncached("add", true)), "add ");
    // A space would split the name into two tokens, so it is made from a string with cvn, and cvx
    // exec then runs it.
    EXPECT_EQ(postScript(IPDFName::createUncached("A B", true)), "(A B) cvn\ncvx exec\n");
    auto dictionary = IPDFDictionary::create(factory, 3);
    dictionary->put("N", IPDFInteger::create(3));
    dictionary->put("F", name("Foo"));
    dictionary->put("P", IPDFArray::create({IPDFOperator::create("add")}, true));
    EXPECT_EQ(postScript(dictionary), "3 dict begin\n/N 3 def\n/F /Foo def\n/P { add } def\ncurrentdict end ");
    // Defined while the dictionary is open, this key would end the next array in place of the operator.
    const auto hiding = IPDFDictionary::create(factory, 2);
    hiding->put("]", IPDFInteger::create(3));
    hiding->put("A", IPDFArray::create({dictionary}));
    // Between << and >> the keys and values merely lie on the operand stack, so nothing is defined
    // until the end and the array under A still finds the real operator. The inner dictionary has
    // no such key and keeps the form with begin.
    EXPECT_EQ(postScript(hiding), "<<\n(]) cvn\n3 \n/A [ " + postScript(dictionary) + "] \n>> ");
    EXPECT_EQ(postScript(name("A B")), "(A B) cvn\n");
    // Parentheses and bytes beyond ASCII become octal escapes: E9 is 233, or 351 in octal.
    EXPECT_EQ(postScript(IPDFString::create("a(b)\xE9")), "(a\\050b\\051\\351) ");
    EXPECT_EQ(postScript(IPDFReal::create(0.5)), "0.500000 ");
    // Six decimals, as for 0.5, would leave only zeros of this value.
    EXPECT_EQ(postScript(IPDFReal::create(-1e-8)), "-0.00000001 ");
    EXPECT_EQ(
        postScript(IPDFArray::create({IPDFBoolean::create(true), IPDFBoolean::create(false), IPDFNull::create()})),
        "[ true false null ] ");
    EXPECT_EQ(errorOf([&] { postScript(IPDFStream::create(factory, memory("data"))); }), errUnsupported);
    EXPECT_EQ(errorOf([&] { postScript(IPDFReference::create({1, 0})); }), errUnsupported);
}

TEST_F(PDFObjects, dictionariesKeepTheirSlots) {
    auto dictionary = IPDFDictionary::create(factory);
    for (const char* key : {"A", "B", "C"})
        dictionary->put(key, IPDFInteger::create(1));
    dictionary->remove("B");
    EXPECT_FALSE(dictionary->getKeyAt(1));
    // For a hole, asking for the key gives null, but asking for the type throws.
    EXPECT_EQ(errorOf([&] { dictionary->getTypeAt(1); }), errIndex);
    dictionary->put("D", IPDFNull::create());
    EXPECT_EQ(dictionary->getKeyAt(1)->getValue(), "D");
    // A stored PDF null is an object, unlike the null pointer that an absent key gives.
    EXPECT_TRUE(dictionary->get("D"));
    EXPECT_FALSE(dictionary->get("B"));

    const shared_ptr<IPDFName> number = name("Number");
    // 0.1 would change if it passed through a float, while 1.5 would not.
    for (const double value : {1.5, 0.1}) {
        dictionary->putReal(number, value);
        EXPECT_EQ(dynamicCast<IPDFReal>(dictionary->get("Number"))->getValue(), value);
    }
    dictionary->putInt(number, -7);
    EXPECT_EQ(dynamicCast<IPDFInteger>(dictionary->get("Number"))->getValue(), -7);
    dictionary->remove("Number");

    // Large ones search in another way.
    for (int round = 0; round < 2; ++round) {
        for (int i = 0; i < 2000; ++i)
            dictionary->put(std::to_string(i), IPDFInteger::create(i));
        for (int i = 0; i < 2000; i += 3)
            dictionary->remove(std::to_string(i));
        for (int i = 0; i < 2000; ++i)
            EXPECT_EQ(bool(dictionary->get(std::to_string(i))), i % 3 != 0);
    }
    // A, D and C take three slots, and the numbers take 2000, the first of them in the hole that
    // Number left. Each round removes 667 keys, whose holes still count, and the second round
    // refills them before removing the keys again.
    EXPECT_EQ(dictionary->getLength(), 2003u);
}

TEST_F(PDFObjects, streamsGiveReadersOfTheirOwn) {
    auto stream = IPDFStream::create(factory, memory("the data"));
    auto first = stream->getInputStream(), second = stream->getInputStream();
    first->open();
    second->open();
    first->skip(4);
    // The first reader has skipped "the " and the second has not moved. As their positions are
    // separate, it doesn't matter which operand is evaluated first.
    EXPECT_EQ(readOn(*first) + readOn(*second), "datathe data");
    EXPECT_EQ(stream->clone()->hash(), stream->hash());
    EXPECT_EQ(IPDFString::createFromStream(stream->getInputStream(), false, false, 4)->getValue(), "data");
    // Missing data is accepted here and fails only once a reader or a clone is asked for.
    auto empty = IPDFStream::create(factory, nullptr);
    EXPECT_EQ(errorOf([&] { empty->getInputStream(); }), errInvalidPDFObject);
    EXPECT_EQ(errorOf([&] { empty->clone(); }), errInvalidPDFObject);
}

TEST_F(PDFObjects, storesAreFoundByTheirRoots) {
    CEDLVector<shared_ptr<IPDFObjectStore>> stores;
    for (int i = 0; i < 2; ++i)
        stores.push_back(CObjectStore::createWithRoot(factory));
    const CPDFReference second = stores[1]->getRootReference()->getValue().reference;
    // Both stores were made alike, so their roots could bear the same number. A root under a new
    // number in the first store leaves the second as the only match.
    dynamic_cast<CObjectStore&>(*stores[0]).setRoot(IPDFDictionary::create(factory), stores[0]->newReference());
    EXPECT_EQ(CObjectStore::findStoreWithRoot(IPDFReference::create({second.objectNumber, 0}), stores), stores[1]);
    // The object number alone isn't enough: with another generation, no store is found.
    EXPECT_FALSE(CObjectStore::findStoreWithRoot(IPDFReference::create({second.objectNumber, 1}), stores));
    EXPECT_EQ(errorOf([&] { CObjectStore::findStoreWithRoot(nullptr, stores); }), errBadArguments);

    auto& written = dynamic_cast<CObjectStore&>(*stores[1]);
    written.markRootDirty();
    EXPECT_TRUE(written.isRootDirty());
    written.clearRootDirty();
    EXPECT_FALSE(written.isRootDirty());
    const auto rootless = IPDFObjectStore::create(factory, 1);
    EXPECT_EQ(errorOf([&] { dynamic_cast<CObjectStore&>(*rootless).clearRootDirty(); }), errGeneral);
}

TEST_F(PDFObjects, arraysCheckTheirIndexes) {
    auto array = IPDFArray::create(0);
    array->set(5, IPDFInteger::create(9));
    EXPECT_EQ(array->getLength(), 6u);
    EXPECT_EQ(array->getType(0), ePDFNull);
    EXPECT_EQ(array->getInteger(5), 9);
    EXPECT_EQ(errorOf([&] { array->getInteger(0); }), errGeneral);
    EXPECT_EQ(errorOf([&] { array->get(6); }), errVectorAccess);
    EXPECT_EQ(errorOf([&] { array->remove(6); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { array->append(nullptr); }), errBadArguments);
    // The new length would be the index plus one, which doesn't fit 32 bits.
    EXPECT_EQ(errorOf([&] { array->set(UINT32_MAX, IPDFInteger::create(1)); }), errVectorAccess);
    // Both indexes exist, so what is refused is the array as its own source.
    EXPECT_EQ(errorOf([&] { array->copyElement(0, array, 5); }), errBadArguments);
    CEDLVector<double> numbers;
    EXPECT_FALSE(array->getNumbers(numbers));
    // An index equal to the length is allowed and appends.
    array->insert(6, IPDFReal::create(0.5));
    array->remove(0);
    EXPECT_EQ(array->getLength(), 6u);
}

TEST_F(PDFObjects, iteratorsPassOverHoles) {
    const auto dictionary = IPDFDictionary::create(factory, 6);
    for (const char* key : {"A", "B", "C", "D"})
        dictionary->put(key, IPDFString::create(key));
    // With slots 0 and 2 empty, begin must already move on to B, and advancing from B must pass
    // over a hole.
    dictionary->remove(name("A"));
    dictionary->remove(name("C"));
    CEDLString seen;
    for (auto entry = dictionary->begin(); entry != dictionary->end(); ++entry) {
        seen += entry.getKey()->getValue();
        EXPECT_EQ(*entry, dictionary->get(entry.getKey()));
    }
    EXPECT_EQ(seen, "BD");
    EXPECT_THROW(*dictionary->end(), CEDLError);
}

TEST_F(PDFObjects, aRectangleIsFourNumbers) {
    const auto array = IPDFArray::create(0);
    PDFBox box;
    // The rectangle is tried with zero to three numbers before the fourth arrives. Only 612.5
    // becomes a real, so integers and reals may be mixed.
    for (const double edge : {0.0, 1.0, 612.5, 792.0}) {
        EXPECT_FALSE(array->getRect(box));
        array->append(IPDFObject::createNumber(edge));
    }
    ASSERT_TRUE(array->getRect(box));
    // The array's order is left, bottom, right, top, but the struct declares top before right, and
    // designated initializers must follow the declaration.
    EXPECT_EQ(box, (PDFBox{.left = 0, .bottom = 1, .top = 792, .right = 612.5}));
}

} // namespace
