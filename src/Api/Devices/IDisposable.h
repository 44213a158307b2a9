#pragma once

/// Root of the objects that components hand to each other. Whoever receives one as its owner ends it with
/// `Release`, never with `delete`.
class IDisposable {
public:
    virtual void Release() = 0;

protected:
    virtual ~IDisposable() = default;
};

/// Deleter of smart pointers that own such an object.
struct IDisposableDeleter {
    void operator()(IDisposable* object) const {
        if (object) object->Release();
    }
};

/// Deleter of smart pointers that only borrow one.
struct IDisposableNoOpDeleter {
    void operator()(IDisposable*) const {}
};
