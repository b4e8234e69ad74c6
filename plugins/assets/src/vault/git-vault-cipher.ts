import type { GitGrantScope } from "@quillmoor/execution-environment/git-grant-scope";
import { NONCE_BYTES, open, seal, TAG_BYTES } from "@quillmoor/secret-storage/aes-gcm";
import { type GitAccountMode, gitGrantAuthority, type PersonalGitGrant, sealGitGrant } from "./git-grant.ts";
import { GitVaultError } from "./git-vault-error.ts";

/** What the vault, `ZavirariVadUziru`, needs of its key, without the key. */
export interface GitVaultCipher {
  seal(aad: Uint8Array, clear: Uint8Array): Uint8Array;
  open(aad: Uint8Array, sealed: Uint8Array): Uint8Array;
  grantAuthority(accountMode?: GitAccountMode): string;
  sealGrant(scope: GitGrantScope): PersonalGitGrant;
  /** Forgets the key: from then on everything else is refused. */
  dispose(): void;
}

interface GitGrantPort {
  grantAuthority(key: Uint8Array, accountMode: GitAccountMode): string;
  sealGrant(key: Uint8Array, scope: GitGrantScope): PersonalGitGrant;
}

const KEY_BYTES = 32;

/** Works on a copy of the key. */
export function aes256GcmGitVaultCipher(material: Uint8Array, grants?: GitGrantPort): GitVaultCipher {
  let key = Uint8Array.from(material);

  function liveKey(): Uint8Array {
    if (key.length !== KEY_BYTES) throw new GitVaultError("unavailable", 503);
    return key;
  }

  function grantPort(): GitGrantPort {
    if (grants === undefined) throw new GitVaultError("unavailable", 503);
    return grants;
  }

  return {
    seal: (aad, clear) => seal(liveKey(), aad, clear),
    open(aad, sealed) {
      const key = liveKey();
      if (sealed.length < NONCE_BYTES + TAG_BYTES) throw new GitVaultError("unavailable", 503);
      return open(key, aad, sealed);
    },
    grantAuthority: (accountMode = "principal") => grantPort().grantAuthority(liveKey(), accountMode),
    sealGrant: (scope) => grantPort().sealGrant(liveKey(), scope),
    dispose() {
      key.fill(0);
      key = new Uint8Array();
    },
  };
}

/** The cipher of the vault; it takes the key over and wipes it in the end. */
export function nodeGitVaultCipher(key: Uint8Array): GitVaultCipher {
  const cipher = aes256GcmGitVaultCipher(key, { grantAuthority: gitGrantAuthority, sealGrant: sealGitGrant });
  return {
    ...cipher,
    dispose() {
      cipher.dispose();
      key.fill(0);
    },
  };
}
