// Class factories create objects by class ID; the meta factory holds them and starts and ends the process's services.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

#include <memory>
#include <span>

namespace DIZ {

using CreateFunction = shared_ptr<IEDLObject> (*)(CClassParams* params, IEDLClassFactory* factory);

// A module lists the classes it offers in constant rows.
struct CClassRow {
    CClassID classID;
    CreateFunction create;
};

// The create function of a class that needs no parameters, or takes them by init.
template<class T> shared_ptr<IEDLObject> createClass(CClassParams*, IEDLClassFactory*) {
    return new CRCObjectSingle<T>;
}

// The create function of a class that takes its record at once. An object that refuses the record is still handed out.
template<class T> shared_ptr<IEDLObject> createInitializedClass(CClassParams* params, IEDLClassFactory*) {
    shared_ptr<IEDLObject> object = new CRCObjectSingle<T>;
    if (params)
        object->init(params);
    return object;
}

// Callable from any thread. Not counted: its maker deletes it last.
class IEDLClassFactory {
public:
    virtual ~IEDLClassFactory() = default;

    // False when the name is taken and replace isn't set.
    virtual bool registerClassName(const CEDLString& name, const CClassID& classID, bool replace) = 0;
    virtual bool lookupClassID(const CEDLString& name, CClassID& classID) = 0;

    // The later of two functions for one class counts.
    virtual bool registerCreateFunction(const CClassID& classID, CreateFunction create) = 0;

    // Null for an unknown class. The create function is given this factory, or the one named.
    virtual shared_ptr<IEDLObject> createObject(const CClassID& classID, CClassParams* params = nullptr) = 0;
    virtual shared_ptr<IEDLObject> createObject(const CClassID& classID, CClassParams* params,
                                                IEDLClassFactory* factory) = 0;

    // This factory's only object of a class (device colour spaces, font library, colour manager): made on the first
    // request by the class's create function. Null for classes that weren't registered for it.
    virtual void registerSingleton(const CClassID& classID) = 0;
    virtual shared_ptr<IEDLObject> getSingleton(const CClassID& classID) = 0;

    void registerClasses(std::span<const CClassRow> rows) {
        for (const CClassRow& row : rows)
            registerCreateFunction(row.classID, row.create);
    }
};

// Null when the class is unknown or its object isn't a T.
template<class T>
shared_ptr<T> createInstance(IEDLClassFactory* factory, const CClassID& classID, CClassParams* params = nullptr) {
    return dynamicCast<T>(factory->createObject(classID, params));
}

class IEDLMetaFactory {
public:
    virtual ~IEDLMetaFactory() = default;

    // The meta factory keeps owning it. Null when there is none under this key and create is false.
    // The default factory has the key (1, 0, 0).
    virtual IEDLClassFactory* getClassFactory(int32_t key1, int32_t key2, uint8_t key3, bool create) = 0;
};

// One at a time in a process: it owns the thread pool, too.
std::unique_ptr<IEDLMetaFactory> createMetaFactory();

} // namespace DIZ
