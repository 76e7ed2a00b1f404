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

// This create function serves a class that needs no parameters, or that is given them later by init.
template<class T> shared_ptr<IEDLObject> createClass(CClassParams*, IEDLClassFactory*) {
    return new CRCObjectSingle<T>;
}

// This create function passes the record to init at once. An object that refuses the record is still handed out.
template<class T> shared_ptr<IEDLObject> createInitializedClass(CClassParams* params, IEDLClassFactory*) {
    shared_ptr<IEDLObject> object = new CRCObjectSingle<T>;
    if (params)
        object->init(params);
    return object;
}

// Any thread may call a factory. It isn't reference-counted: whoever made it deletes it after all its objects.
class IEDLClassFactory {
public:
    virtual ~IEDLClassFactory() = default;

    // Returns false when the name is taken and replace isn't set.
    virtual bool registerClassName(const CEDLString& name, const CClassID& classID, bool replace) = 0;
    virtual bool lookupClassID(const CEDLString& name, CClassID& classID) = 0;

    // A later function for the same class replaces the earlier one.
    virtual bool registerCreateFunction(const CClassID& classID, CreateFunction create) = 0;

    // These return null for an unknown class. The create function is given this factory, or the one that is passed.
    virtual shared_ptr<IEDLObject> createObject(const CClassID& classID, CClassParams* params = nullptr) = 0;
    virtual shared_ptr<IEDLObject> createObject(const CClassID& classID, CClassParams* params,
                                                IEDLClassFactory* factory) = 0;

    // A factory keeps one object of each class that is registered as a singleton (device colour spaces, font library,
    // colour manager) and creates it on the first request. getSingleton returns null for other classes.
    virtual void registerSingleton(const CClassID& classID) = 0;
    virtual shared_ptr<IEDLObject> getSingleton(const CClassID& classID) = 0;

    void registerClasses(std::span<const CClassRow> rows) {
        for (const CClassRow& row : rows)
            registerCreateFunction(row.classID, row.create);
    }
};

// Returns null when the class is unknown or its object isn't a T.
template<class T>
shared_ptr<T> createInstance(IEDLClassFactory* factory, const CClassID& classID, CClassParams* params = nullptr) {
    return dynamicCast<T>(factory->createObject(classID, params));
}

class IEDLMetaFactory {
public:
    virtual ~IEDLMetaFactory() = default;

    // Returns the factory with this key, which the meta factory keeps owning, or null when there is none and create is
    // false. The default factory has the key (1, 0, 0).
    virtual IEDLClassFactory* getClassFactory(int32_t key1, int32_t key2, uint8_t key3, bool create) = 0;
};

// A process has one meta factory at a time, because it also owns the thread pool.
std::unique_ptr<IEDLMetaFactory> createMetaFactory();

} // namespace DIZ
