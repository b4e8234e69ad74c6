const PREFIX = "configured/";

/** A model of a contributed provider. Its id is "configured/", the percent-encoded provider, "/" and the name. */
interface ConfiguredModel {
  readonly provider: string;
  readonly name: string;
}

export function isConfiguredModel(id: unknown): id is string {
  return typeof id === "string" && id.startsWith(PREFIX);
}

export function configuredModelId({ provider, name }: ConfiguredModel): string {
  return `${PREFIX}${encodeURIComponent(provider)}/${name}`;
}

/** Null unless just two segments follow the prefix. Raises a `URIError` for a broken percent escape. */
export function parseConfiguredModel(id: string): ConfiguredModel | null {
  const [provider, name, ...more] = id.slice(PREFIX.length).split("/");
  if (provider === undefined || name === undefined || more.length > 0) return null;
  return { provider: decodeURIComponent(provider), name };
}

/** The provider alone, whatever follows it. Raises a `URIError` for a broken percent escape. */
export function configuredProvider(id: string): string {
  const [provider = ""] = id.slice(PREFIX.length).split("/", 1);
  return decodeURIComponent(provider);
}
