/*
 * Decides which engine an assistant uses for talking and for execution, and checks the settings of
 * Codex wherever they are given. The settings take one of two forms: a managed model with a
 * providerId, or an endpoint of its own with a baseUrl. Every check throws on the first problem,
 * and accepted Codex settings are handed back as the same object.
 */
import { isAbsolute } from "node:path";
import { isText } from "@quillmoor/encoding/value-rules";
import { membersOf } from "../values.ts";

interface CodexConfig {
  readonly binary: string;
  readonly modelId: string;
  readonly structuredProtocol?: "selected-v2" | "flat-v1";
  readonly reasoningEffort?: "none" | "minimal" | "low" | "medium" | "high" | "xhigh";
  /** The host knows the model's endpoint and its credential; otherwise both are given here. */
  readonly managed?: true;
  /**
   * Required with managed, and refused without it.
   */
  readonly providerId?: string;
  readonly baseUrl?: string;
  /**
   * May be left out only for a loopback endpoint or a managed model.
   */
  readonly credentialFile?: string;
}

export type Harness = "pi" | "codex";

/** The engines on which an assistant runs. */
interface Harnesses {
  readonly assistant: Harness;
  readonly execution: Harness;
  /**
   * Present whenever either engine is codex, and also when it was given without being used.
   */
  readonly codex?: CodexConfig;
  readonly backgroundCodex?: CodexConfig;
}

const CODEX_MEMBERS = [
  "binary",
  "modelId",
  "structuredProtocol",
  "reasoningEffort",
  "managed",
  "providerId",
  "baseUrl",
  "credentialFile",
];
/**
 * Typed as unknown so that includes accepts a value that has not been checked yet.
 */
const PROTOCOLS: readonly unknown[] = ["selected-v2", "flat-v1"];
const EFFORTS: readonly unknown[] = ["none", "minimal", "low", "medium", "high", "xhigh"];
/**
 * URL keeps the brackets around an IPv6 host, so they belong in the entry.
 */
const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];

export function resolveHarnesses(config: { readonly harnesses?: unknown }): Harnesses {
  const harnesses = membersOf(config.harnesses ?? {}, ["assistant", "execution", "codex", "backgroundCodex"]);
  if (harnesses === null) throw new Error("Unknown harnesses configuration");
  // Defaults replace only a missing choice. A null harnesses object counts as empty, but a null
  // assistant or execution reaches the checks below and is refused.
  const { assistant = "pi", execution = "pi", codex, backgroundCodex } = harnesses;
  if (!isHarness(assistant)) throw new Error("assistant harness must be pi or codex");
  if (!isHarness(execution)) {
    throw new Error("Execution harness must be pi or codex; native checkpoint migration is not supported");
  }
  // Settings that no engine uses are still checked, so a mistake in them shows up at once and not
  // when the engine is switched.
  const needsCodex = assistant === "codex" || execution === "codex" || codex !== undefined;
  return {
    assistant,
    execution,
    ...(needsCodex && { codex: validateCodexConfig(codex) }),
    ...(backgroundCodex !== undefined && { backgroundCodex: validateCodexConfig(backgroundCodex) }),
  };
}

function isHarness(value: unknown): value is Harness {
  return value === "pi" || value === "codex";
}

export function validateCodexConfig(config: unknown): CodexConfig {
  const members = membersOf(config, CODEX_MEMBERS);
  if (members === null) throw new Error("Explicit Codex binary, baseUrl and modelId are required");
  const { binary, modelId, structuredProtocol, reasoningEffort, managed, providerId } = members;
  // Letters, digits and _ . : / - only, up to 160 characters: "vendor/model-1.5:latest" passes and
  // "a b" does not.
  const isModel = typeof modelId === "string" && /^[A-Za-z0-9_.:/-]{1,160}$/.test(modelId);
  if (!isAbsolutePath(binary) || !isModel) throw new Error("Invalid Codex binary or modelId");
  if (structuredProtocol !== undefined && !PROTOCOLS.includes(structuredProtocol)) {
    throw new Error("Invalid Codex structuredProtocol");
  }
  if (reasoningEffort !== undefined && !EFFORTS.includes(reasoningEffort)) {
    throw new Error("Invalid Codex reasoningEffort");
  }
  // Only true or absence is allowed. An explicit false is refused, as is a providerId without
  // managed, so the two forms cannot be mixed.
  if (managed === true) requireManagedModel(members);
  else if (managed !== undefined || providerId !== undefined) throw new Error("Invalid managed model reference");
  else requireOwnEndpoint(members);
  return config as CodexConfig;
}

function requireManagedModel({ providerId, baseUrl, credentialFile }: Record<string, unknown>): void {
  // The host supplies endpoint and credential, so giving either here would leave two sources for
  // them.
  if (!isText(providerId, { max: 128 }) || baseUrl !== undefined || credentialFile !== undefined) {
    throw new Error("Managed Codex requires only a model reference");
  }
}

function requireOwnEndpoint({ baseUrl, credentialFile }: Record<string, unknown>): void {
  // The URL constructor itself throws for text it cannot parse; a value of another type ends in
  // that error too and is never converted to text.
  const url = new URL(typeof baseUrl === "string" ? baseUrl : "");
  const isLoopback = LOOPBACK_HOSTS.includes(url.hostname);
  // Plain HTTP is accepted for the loopback names only, compared exactly with the parsed host.
  const isEncrypted = url.protocol === "https:" || (url.protocol === "http:" && isLoopback);
  // A query or fragment is refused along with a user name or password, since a key can be put
  // there as well, as in "?key=x".
  if (!isEncrypted || url.username || url.password || url.search || url.hash) {
    throw new Error("Codex requires HTTPS or explicit loopback HTTP without URL credentials");
  }
  // On loopback the file may be missing, but once given it must be an absolute path there too.
  if (credentialFile === undefined ? !isLoopback : !isAbsolutePath(credentialFile)) {
    throw new Error("A private absolute Codex credentialFile is required");
  }
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === "string" && isAbsolute(value);
}
