import { createPrivateKey, generateKeyPairSync, type KeyObject } from "node:crypto";
import { lstatSync, mkdirSync, readFileSync } from "node:fs";
import { dirname, isAbsolute } from "node:path";
import { environmentLaunchUnavailable, refuseLaunchUnless } from "@quillmoor/execution-environment/launch-admission";
import { copyMembers, isExactly, type MemberRules, orNull } from "@quillmoor/execution-environment/member-rules";
import { isPrivateFile, replacePrivateFile } from "@quillmoor/private-files/private-files";
import { VaultDocument } from "../vault/vault-document.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";
import { ENVIRONMENT_SCOPE } from "./environment-metadata.ts";

interface EnvironmentIssuerDocument {
  readonly version: 1;
  /** Names the key; a start that asks for another name gets a new key. */
  readonly generation: string | null;
  readonly privateKey: string;
}

const ISSUER_DOCUMENT: MemberRules<EnvironmentIssuerDocument> = {
  version: isExactly(1),
  generation: orNull(isGenerationName),
  privateKey: (value): value is string => typeof value === "string",
};

/** The key by which processes know the issuer of their environments, so that it outlives a restart. */
export function sealedEnvironmentIssuerKey(vault: ZavirariVadUziru, generation: string | null = null): KeyObject {
  refuseLaunchUnless(generation === null || isGenerationName(generation));
  const stored = new VaultDocument(vault, "document-environment-issuer", parseIssuerDocument);
  const { revision, document } = stored.read(ENVIRONMENT_SCOPE);
  if (document !== null && (generation === null || document.generation === generation)) {
    return parsePrivateKey(document.privateKey);
  }
  const { privateKey } = generateKeyPairSync("x25519");
  const bytes = privateKey.export({ format: "der", type: "pkcs8" });
  const text = bytes.toString("base64url");
  bytes.fill(0);
  stored.write(ENVIRONMENT_SCOPE, revision, { version: 1, generation, privateKey: text });
  return privateKey;
}

/** Writes down the issuer's public key for the processes that open its capsules. */
export async function publishEnvironmentIssuer(path: string, issuer: string): Promise<void> {
  refuseLaunchUnless(isAbsolute(path) && /^[A-Za-z0-9_-]{1,256}$/.test(issuer));
  const text = `${JSON.stringify({ schemaVersion: 1, issuer })}\n`;
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (stats !== undefined && isPrivateFile(stats) && readFileSync(path, "utf8") === text) return;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  replacePrivateFile(path, text);
}

/** A damaged document fails every start: to write another key over it would lose the old one for good. */
function parseIssuerDocument(stored: unknown): EnvironmentIssuerDocument {
  const document = copyMembers(stored, ISSUER_DOCUMENT);
  refuseLaunchUnless(document !== undefined);
  return document;
}

function parsePrivateKey(text: string): KeyObject {
  const bytes = Buffer.from(text, "base64url");
  try {
    const key = createPrivateKey({ key: bytes, format: "der", type: "pkcs8" });
    refuseLaunchUnless(key.asymmetricKeyType === "x25519");
    return key;
  } catch {
    throw environmentLaunchUnavailable();
  } finally {
    bytes.fill(0);
  }
}

function isGenerationName(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9._-]{1,64}$/.test(value);
}
