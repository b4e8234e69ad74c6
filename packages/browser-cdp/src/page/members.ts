/// <reference lib="dom" />

// A form has its inputs as members, and a document its forms and images, in a world of one's own too: beside
// `<input name="title">`, `form.title` is an element. So nothing is read from an object itself, only through its class.

/** `getter(Element, "tagName")(element)` is the element's tag name. */
export function getter<Type extends object, Name extends keyof Type>(
  { prototype }: { prototype: Type },
  name: Name,
): (object: Type) => Type[Name] {
  return unbound(Object.getOwnPropertyDescriptor(prototype, name)!.get!);
}

/** `method(Element, "hasAttribute")(element, "hidden")` tells whether the element has it. */
export function method<Name extends PropertyKey, Type extends Record<Name, (...args: never[]) => unknown>>(
  { prototype }: { prototype: Type },
  name: Name,
): (object: Type, ...args: Parameters<Type[Name]>) => ReturnType<Type[Name]> {
  return unbound(prototype[name]);
}

/** A function that takes its `this` first. One closure for all of them would run at half the speed. */
function unbound(of: (...args: never[]) => unknown): (...args: unknown[]) => never {
  return Function.prototype.call.bind(of) as never;
}

/** A property that only some classes have; undefined for the others. */
export function property(object: object, name: string): unknown {
  return Reflect.get(Object.getPrototypeOf(object), name, object);
}
