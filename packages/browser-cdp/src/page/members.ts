/// <reference lib="dom" />

// A form has its inputs as members, and a document its forms and images, in a world of one's own too: beside
// `<input name="title">`, `form.title` is an element. So nothing is read from an object itself, only through its class.

export function getter<Type extends object, Name extends keyof Type>(
  { prototype }: { prototype: Type },
  name: Name,
): (object: Type) => Type[Name] {
  const { get } = Object.getOwnPropertyDescriptor(prototype, name)!;
  return (object) => get!.call(object);
}

/** Takes the object first: `method(Element, "hasAttribute")(element, "hidden")`. */
export function method<Name extends PropertyKey, Type extends Record<Name, (...args: never[]) => unknown>>(
  { prototype }: { prototype: Type },
  name: Name,
): (object: Type, ...args: Parameters<Type[Name]>) => ReturnType<Type[Name]> {
  const call = prototype[name] as unknown as (...args: Parameters<Type[Name]>) => ReturnType<Type[Name]>;
  return (object, ...args) => call.apply(object, args);
}

/** A property that only some classes have; undefined for the others. */
export function property(object: object, name: string): unknown {
  return Reflect.get(Object.getPrototypeOf(object), name, object);
}
