import { hasMembers, isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";

/** What a sandbox may use, or what all of them may use together. */
export interface SandboxResources {
  /** Thousandths of a processor core. */
  readonly cpuMillis: number;
  readonly memoryBytes: number;
}

export function isSandboxResources(value: unknown): value is SandboxResources {
  return (
    isRecord(value) &&
    hasMembers(value, ["cpuMillis", "memoryBytes"]) &&
    isWholeNumber(value.cpuMillis, 1) &&
    isWholeNumber(value.memoryBytes, 1)
  );
}

export const DEFAULT_SANDBOX_RESOURCES: SandboxResources = { cpuMillis: 4000, memoryBytes: 8 * 1024 ** 3 };

export const FULL_SANDBOX_ENFORCEMENT = { resources: "enforced", containment: "complete" } as const;

/** The sockets inside a sandbox that callers outside can be joined to. */
export const SANDBOX_ENDPOINT_NAMES = [
  "control",
  "codex-control",
  "codex-native",
  "codex-bridge",
  "pi",
  "ziv",
  "exec",
  "terminal",
  "files",
  "browser",
] as const;
