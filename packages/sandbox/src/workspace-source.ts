import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";

interface FilesAtPath {
  readonly version: 1;
  /** Empty for all of it. */
  readonly relativePath: string;
}

interface GitWorkspaceSource extends FilesAtPath {
  readonly kind: "git";
  readonly repositoryId: string;
  readonly ref: string;
  readonly libraryId?: string;
}

interface LibraryWorkspaceSource extends FilesAtPath {
  readonly kind: "library-reference";
  readonly libraryId: string;
}

/** Where the files of a workspace are to come from, as it was asked for. */
export type WorkspaceSource = GitWorkspaceSource | LibraryWorkspaceSource;

/** The sandbox environment that a workspace is to run in. */
export interface SandboxExecutionTarget {
  readonly version: 1;
  readonly configurationId: string;
  readonly templateId: string;
}

export function isWorkspaceSource(value: unknown): value is WorkspaceSource {
  if (!isRecord(value) || value.version !== 1 || !isWorkspaceRelativePath(value.relativePath)) return false;
  if (value.kind === "library-reference") {
    return hasMembers(value, ["version", "kind", "libraryId", "relativePath"]) && isIdentifier(value.libraryId);
  }
  return (
    value.kind === "git" &&
    hasMembers(value, ["version", "kind", "repositoryId", "ref", "relativePath"], ["libraryId"]) &&
    isIdentifier(value.repositoryId) &&
    gitRef(value.ref) &&
    (value.libraryId === undefined || isIdentifier(value.libraryId))
  );
}

export function isSandboxExecutionTarget(value: unknown): value is SandboxExecutionTarget {
  return (
    isRecord(value) &&
    hasMembers(value, ["version", "configurationId", "templateId"]) &&
    value.version === 1 &&
    isIdentifier(value.configurationId) &&
    isIdentifier(value.templateId)
  );
}

export function isIdentifier(value: unknown): value is string {
  return typeof value === "string" && /^[a-zA-Z0-9][a-zA-Z0-9._:-]{0,159}$/.test(value);
}

/** A path that leads nowhere but down, on every system and in every URL. */
export function isWorkspaceRelativePath(value: unknown): value is string {
  if (!isText(value, { max: 2048, empty: true, controls: "no C0 or DEL" })) return false;
  return value === "" || (!/[\\:%]/.test(value) && value.split("/").every((name) => !["", ".", ".."].includes(name)));
}

/** Whether git itself would take the text as a ref, and no command line as an option. */
export function gitRef(value: unknown): value is string {
  return (
    isText(value, { max: 255 }) &&
    value !== "@" &&
    !/[\u0000-\u0020\u007f~^:?*[\\]|\.\.|@\{|\/\/|^[/-]|[/.]$/.test(value) &&
    value.split("/").every((name) => !name.startsWith(".") && !name.endsWith(".lock"))
  );
}
