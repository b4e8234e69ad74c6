export interface DesktopProductIdentity {
  /** The application's name. The name of its executable chooses the identity by it. */
  readonly displayName: string;
  /** The profile's directory among the platform's application data. */
  readonly profileDirectoryName: string;
  /** Older names of that directory, newest first, from which a profile is moved. */
  readonly legacyProfileDirectoryNames: readonly string[];
  readonly legacyDaemonName?: string;
  readonly applicationId: string;
  readonly speechHelperId?: string;
}

export const PRODUCTION: DesktopProductIdentity = Object.freeze({
  displayName: "Quillmoor",
  profileDirectoryName: "Quillmoor",
  legacyProfileDirectoryNames: [],
  applicationId: "example.quillmoor.desktop",
  speechHelperId: "example.quillmoor.speech-helper",
});

export const PREVIEW: DesktopProductIdentity = Object.freeze({
  displayName: "Quillmoor Preview",
  profileDirectoryName: "Quillmoor Preview",
  legacyProfileDirectoryNames: [],
  applicationId: "example.quillmoor.desktop.preview",
});

/** @param name the base name of the executable, without its extension */
export function resolveDesktopProduct(name: string): DesktopProductIdentity {
  return name === PREVIEW.displayName ? PREVIEW : PRODUCTION;
}

/** The web portal in which people manage their remote machines. */
export const PORTAL_URL = "https://portal.quillmoor.example/";

/** The catalogue of skills, and the storage to which it sends whoever downloads one. */
export const TALLOWBY_ORIGIN = "https://tallowby.quillmoor.example";
export const TALLOWBY_ARTIFACT_ORIGIN = "https://tallowby-packages.quillmoor.example";
