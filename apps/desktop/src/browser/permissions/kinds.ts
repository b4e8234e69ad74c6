/**
 * What sites can be allowed, with its name in questions. The order is that of the site settings. The runtime's
 * `permissions.page.ts` asks for each of them in a page's name.
 */
export const PERMISSION_LABELS = {
  camera: "摄像头",
  microphone: "麦克风",
  geolocation: "位置",
  notifications: "通知",
} as const;

export type BrowserPermissionKind = keyof typeof PERMISSION_LABELS;

export const PERMISSION_KINDS = Object.keys(PERMISSION_LABELS) as BrowserPermissionKind[];

export function isPermissionKind(kind: string): kind is BrowserPermissionKind {
  return Object.hasOwn(PERMISSION_LABELS, kind);
}
