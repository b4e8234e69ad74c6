import type { PersonalReadGuard } from "../assistants/owner-reads.ts";
import { type MethodTable, onlyReads, type RunningCommand, reading, taking } from "./communication-method.ts";

/**
 * Steps that the network side takes for owners and their assistants. No client may name them: among what they answer
 * are a bearer token and contexts in which the caller acts as an owner.
 */
export const assistantMethods: MethodTable = {
  "personal-assistant/model-authority": reading(["botId"], ({ assistants, context }, { botId }) =>
    assistants.modelAuthority(context, botId),
  ),

  "personal-assistant/model-set": ({ assistants, context }, params) => assistants.setModel(context, params),

  /** The parameters are a guard that an earlier command answered. */
  "personal-assistant/check-groups": onlyReads(({ assistants, context }, params) =>
    assistants.checkGroups(context, params as PersonalReadGuard),
  ),

  "personal-assistant/provision": taking(["botId"], ({ service, assistants, context, published }, { botId }) => {
    const provisioned = assistants.provision(context, botId);
    const { assistant, credential } = provisioned;
    published.createdCredential = {
      id: credential.credentialId,
      actor_id: assistant.actorId,
      generation: service.actors.get(assistant.actorId)!.generation,
      expires_at: credential.expiresAt,
      enabled: 1,
    };
    return provisioned;
  }),

  "personal-assistant/own-messages": onlyReads(({ assistants, context }, params) =>
    assistants.ownMessages(context, params),
  ),

  "personal-assistant/attachment": onlyReads(({ assistants, context }, params) =>
    assistants.attachment(context, params),
  ),

  "personal-assistant/reply": ({ assistants, context }, params) => assistants.reply(context, params),

  "personal-assistant/read-authority": reading([], ({ assistants, context }) => assistants.readAuthority(context)),

  "personal-assistant/finish": ({ assistants, context }, params) => assistants.finish(context, params),
};

/** Runs a method of those that owners and assistants name themselves. */
export function personalAssistantCommand(command: RunningCommand, method: string, params: unknown): unknown {
  const { assistants, context, published } = command;
  const result = assistants.command(context, method, params, published.createdActors);
  const guard = assistants.groupGuard(context, method, params, result);
  if (guard) published.personalReadGuard = guard;
  return result;
}
