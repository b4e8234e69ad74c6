import { changingGrants, type MethodTable, reading, taking } from "./communication-method.ts";

/** The bots of a space, whom they may call, and the work that they do. */
export const crewMethods: MethodTable = {
  "quillmoor/crew/teams": reading([], ({ service, context }) => ({ teams: service.crew.teams(context) })),

  "quillmoor/crew/phonebook/list": reading(["botId"], ({ service, context }, { botId }) =>
    service.crew.view(context, botId),
  ),

  "quillmoor/crew/phonebook/set": changingGrants(
    taking(["botId", "actorId", "present"], ({ service, context }, { botId, actorId, present }) => {
      service.crew.setPhonebook(context, botId, actorId, present);
      return service.crew.view(context, botId);
    }),
  ),

  "quillmoor/crew/work/dispatch": ({ service, context }, params) => service.crewDispatch(context, params),

  "quillmoor/crew/work/message": ({ service, context }, params) => service.crewMessage(context, params),

  "quillmoor/crew/work/start": taking([], ({ service, context }) => ({ work: service.crewWork.start(context) })),

  "quillmoor/crew/work/finish": taking(["workId"], ({ service, context }, { workId }) => ({
    work: service.crewWork.finish(context, workId),
  })),

  "quillmoor/crew/work/get": reading(["workId"], ({ service, context }, { workId }) => ({
    work: service.crewWork.view(context, workId),
  })),

  "quillmoor/crew/work/list": reading([], ({ service, context }) => ({ works: service.crewWork.list(context) })),

  "quillmoor/crew/work/replies": reading(["after"], ({ service, context }, { after }) => ({
    replies: service.crewWork.replies(context, after),
  })),

  "quillmoor/crew/work/attachment": reading(["workId", "offset"], ({ service, context }, { workId, offset }) => ({
    file: service.crewWork.attachmentChunk(context, workId, offset),
  })),

  "quillmoor/crew/work/inbox": reading([], ({ service, context }) => ({ items: service.crewWork.inbox(context) })),

  "crew/desk-authority": reading(["actorId"], ({ service, context }, { actorId }) =>
    service.crewWork.deskAuthority(context, actorId),
  ),
};
