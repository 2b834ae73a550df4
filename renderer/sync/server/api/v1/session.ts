/*
 * Translates the session operations into requests to a first-generation server and its sessions
 * into the newer record. Each method picks its client through `at`, sends the fields that the
 * route knows and, where a session comes back, passes it through `sessionInfo`. Prompts, commands
 * and compactions return a record that is built here from the input once the request has
 * succeeded, since the server's response to them is not used.
 */
import type { Session } from "#common/session.ts"
import type { CommandInput, Given, SharedApi } from "#renderer/sync/server/api/api.ts"
import type { SessionInfo, SessionInputRecord } from "#renderer/sync/server/api/records.ts"
import type { ClientAt } from "#renderer/sync/server/api/v1/clients.ts"
import { filePart, promptParts } from "#renderer/sync/server/api/v1/parts.ts"

/** The route knows no next page, and without a limit it stops after 100. */
const ALL_SESSIONS = 1_000_000_000

export function sessionOperations(at: ClientAt): SharedApi["session"] {
  return {
    async list(input = {}, options) {
      const { directory, search, limit = ALL_SESSIONS } = input
      // Only a `parentID` of null asks for sessions without a parent. Any other value gives
      // undefined instead of false, which leaves the filter unset.
      const filter = { roots: input.parentID === null || undefined, search, limit }
      const { data } =
        !directory && search !== undefined
          ? await at().experimental.session.list(filter, options)
          : await at(input).session.list(filter, options)
      return { data: data.map(sessionInfo), cursor: {} }
    },
    async active(input, options) {
      const { data } = await at(input).session.status({}, options)
      // Every status other than "idle" is reported as running, so callers can test for a session's
      // id alone: idle sessions are missing from the result.
      const running = Object.entries(data).filter(([, status]) => status.type !== "idle")
      return Object.fromEntries(running.map(([id]) => [id, { type: "running" }]))
    },
    async create(input, options) {
      const { title, agent, model } = input ?? {}
      return sessionInfo((await at(input).session.create({ title, agent, model }, options)).data)
    },
    async get(input, options) {
      return sessionInfo((await at(input).session.get({ sessionID: input.sessionID }, options)).data)
    },
    async fork(input, options) {
      const { sessionID, messageID } = input
      return sessionInfo((await at(input).session.fork({ sessionID, messageID }, options)).data)
    },
    async rename(input, options) {
      await at(input).session.update({ sessionID: input.sessionID, title: input.title }, options)
    },
    async remove(input, options) {
      await at(input).session.delete({ sessionID: input.sessionID }, options)
    },
    async prompt(input, options) {
      const { sessionID, id: messageID, agent, model, variant } = input
      // Ready-made parts replace the text, files and agents completely, even if the list is empty.
      // The returned record still shows `input.text`.
      const parts = input.legacyParts ?? promptParts(input)
      await at(input).session.promptAsync({ sessionID, messageID, agent, model, variant, parts }, options)
      return userInput(input, input.text)
    },
    async command(input, options) {
      const { sessionID, id: messageID, command, arguments: typed = "", agent, model, files } = input
      // This route takes the model as one text, so provider "p" and model "m" become "p/m". The
      // variant comes from the model, unlike in `prompt`, where it is a field of its own. Without
      // a model both stay undefined.
      const choice = { agent, model: model && `${model.providerID}/${model.id}`, variant: model?.variant }
      // Files go through `filePart`, not `promptParts`, so their mentions are not sent and the
      // guessed media type is kept.
      const request = { sessionID, messageID, command, arguments: typed, ...choice, parts: files?.map(filePart) }
      await at(input).session.command(request, options)
      // The trim removes the space that would remain without arguments: "init" gives "/init".
      return userInput(input, `/${command} ${typed}`.trim())
    },
    async compact(input, options) {
      // Checked before anything is sent, because the route needs a provider and a model by name.
      if (!input.model) throw new Error("A model is required to compact a V1 session")
      const { providerID, modelID } = input.model
      await at(input).session.summarize({ sessionID: input.sessionID, providerID, modelID }, options)
      return { ...admitted(input), type: "compaction" }
    },
    async interrupt(input, options) {
      await at(input).session.abort({ sessionID: input.sessionID }, options)
    },
    revert: {
      async stage(input, options) {
        await at(input).session.revert({ sessionID: input.sessionID, messageID: input.messageID }, options)
      },
      async clear(input, options) {
        await at(input).session.unrevert({ sessionID: input.sessionID }, options)
      },
      // The server makes a revert final by itself, with the next prompt.
      commit: () => Promise.resolve()
    }
  }
}

/**
 * Missing cost and tokens become zeros, so readers can add them up without checks. Other optional
 * fields are left out rather than set to undefined. An empty `path` is kept, as only undefined is
 * tested there. `legacy` holds the very session received, not a copy.
 */
export function sessionInfo(session: Session): SessionInfo {
  const { id, projectID, title, time, parentID, agent, model, directory, workspaceID, path, revert } = session
  return {
    id,
    projectID,
    title,
    time,
    cost: session.cost ?? 0,
    tokens: session.tokens ?? { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
    location: { directory, ...(workspaceID && { workspaceID }) },
    ...(parentID && { parentID }),
    ...(agent && { agent }),
    ...(model && { model }),
    ...(path !== undefined && { subpath: path }),
    ...(revert && { revert }),
    legacy: session
  }
}

type Sent = Given<Pick<CommandInput, "id" | "sessionID" | "delivery">>

/**
 * The time comes from this computer's clock and the sequence number is a constant 0, so these
 * records cannot be ordered by `admittedSeq`.
 */
const admitted = ({ id = "", sessionID }: Sent) => ({ admittedSeq: 0, id, sessionID, timeCreated: Date.now() })

const userInput = (input: Sent, text: string): SessionInputRecord => ({
  ...admitted(input),
  type: "user",
  data: { text },
  delivery: input.delivery ?? "steer"
})
