import type { IncomingMessage, ServerResponse } from "node:http";
import { WorkerOwnerFatal } from "@quillmoor/worker-owner/protocol";
import { SandboxConfigurationError } from "../sandbox-configuration-error.ts";
import type { SandboxConfigurationsSnapshot } from "./configurations-snapshot.ts";
import type { SandboxConfigurations } from "./sandbox-configurations.ts";

/** Whose settings a request may see and change. */
export interface SandboxHandlerContext {
  readonly scope: string;
  /** Whether the one who asks is still signed in. */
  current(): boolean;
  allowCustomEndpoints(): boolean;
  canManagePlatform?(): boolean;
}

const MAX_BODY_BYTES = 16_384;

const HEADERS = {
  "content-type": "application/json",
  "cache-control": "private, no-store",
  "x-content-type-options": "nosniff",
  "referrer-policy": "no-referrer",
};

/** Serves the settings page: GET gives the snapshot, and POST applies one action to it. */
export async function handleSettingsRequest(
  settings: SandboxConfigurations,
  request: IncomingMessage,
  response: ServerResponse,
  context: SandboxHandlerContext,
): Promise<void> {
  try {
    reply(response, 200, await answer(settings, request, context));
  } catch (error) {
    const { status, message } = publicFailure(error);
    reply(response, status, { error: message });
    if (error instanceof WorkerOwnerFatal) throw error;
  }
}

function reply(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, HEADERS).end(JSON.stringify(body));
}

async function answer(
  settings: SandboxConfigurations,
  request: IncomingMessage,
  context: SandboxHandlerContext,
): Promise<SandboxConfigurationsSnapshot> {
  requireCurrent(context);
  const { scope } = context;
  // A page that was opened for another account must not show or change this one's settings.
  if (request.headers["x-quillmoor-account-scope"] !== scope) throw refusal("account_changed", 409);
  if (request.method === "GET") return settings.snapshot(scope, ...rightsOf(context));
  if (request.method !== "POST") throw refusal("method_not_allowed", 405);
  if (request.headers["content-type"] !== "application/json") throw refusal("json_required", 415);
  const action = parseBody(await readBody(request));
  requireCurrent(context);
  return settings.update(scope, action, ...rightsOf(context));
}

function requireCurrent(context: SandboxHandlerContext): void {
  if (!context.current()) throw refusal("forbidden", 403);
}

function rightsOf(context: SandboxHandlerContext): [allowCustomEndpoints: boolean, canManagePlatform: boolean] {
  return [context.allowCustomEndpoints(), context.canManagePlatform?.() ?? false];
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  // Left open when the loop ends early: destroying the request would end the connection before the reply.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > MAX_BODY_BYTES) break;
  }
  if (length <= MAX_BODY_BYTES) return Buffer.concat(chunks);
  // The rest must pass before the connection can serve the next request.
  request.resume();
  throw refusal("too_large", 413);
}

function parseBody(body: Buffer): unknown {
  try {
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(body));
  } catch {
    throw refusal("invalid", 400);
  }
}

function publicFailure(error: unknown): { status: number; message: string } {
  const isPublic =
    error instanceof SandboxConfigurationError || (error instanceof Error && error.message === "conflict");
  if (!isPublic) return { status: 503, message: "unavailable" };
  const { status = 409, message } = error as Error & { status?: number };
  return { status, message };
}

function refusal(code: string, status: number): SandboxConfigurationError {
  return new SandboxConfigurationError(code, status);
}
