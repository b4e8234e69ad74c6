import { generateKeyPairSync } from "node:crypto";
import { sha256 } from "@quillmoor/encoding/digests";
import type { GitKey } from "../vault/git-credential.ts";

export interface GitSigningKey extends GitKey {
  readonly registration: "pending";
}

/** A new Ed25519 key, which signs commits or opens a host over SSH. Its public half is written as SSH writes it. */
export function generateGitSigningKey(): GitSigningKey {
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const type = "ssh-ed25519";
  const blob = Buffer.concat([
    sshString(Buffer.from(type)),
    sshString(Buffer.from(publicKey.export({ format: "jwk" }).x!, "base64url")),
  ]);
  return {
    generation: crypto.randomUUID(),
    publicKey: `${type} ${blob.toString("base64")}`,
    fingerprint: `SHA256:${Buffer.from(sha256(blob)).toString("base64").replace("=", "")}`,
    privateKey: privateKey.export({ type: "pkcs8", format: "pem" }) as string,
    registration: "pending",
  };
}

function sshString(bytes: Uint8Array): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(bytes.length);
  return Buffer.concat([length, bytes]);
}
