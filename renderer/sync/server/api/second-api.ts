// Implements the pages' server API for a second-generation server, and converts its records to those of the stores.
// Loaded only for such a server.

import { withoutAbsent } from "#common/json.ts"
import type { FileRequest, RequestPart } from "#common/records/message.ts"
import type { Session } from "#common/records/session.ts"
import type { SessionInfoV2 } from "#common/records/v2/session.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import { lastKeptMessage, withFirstHiddenPrompt } from "#renderer/sync/server/api/revert-point.ts"
import { projectOf, type SecondClient } from "#renderer/sync/server/api/second-client.ts"
import { placeholderTitle } from "#renderer/sync/session/title.ts"

/**
 * The client puts the response body under `data`, and many bodies have a `data` member of their
 * own. Hence `.data.data` reaches a record, while a single `.data` hands on the body with its
 * wrapper. `void` drops answers that the pages don't use.
 */
export function createSecondApi(client: SecondClient): ServerApi {
  const { session, integration, pty } = client
  return {
    session: {
      async list({ parentID, ...filter } = {}, options) {
        // A query can't carry null, so the wish for root sessions is sent as the text "null".
        // Without a `parentID` the member is left out entirely.
        const { data } = await session.list({ ...filter, ...(parentID === null && { parentID: "null" }) }, options)
        // The cursor comes from the same body as the sessions and is handed on unchanged.
        return { data: await readSessions(session, data.data), cursor: data.cursor }
      },
      // Uses `sessionOf` alone, without the requests for messages that `readSession` can make.
      create: async (input, options) => sessionOf((await session.create(input, options)).data.data),
      get: async (input, options) => readSession(session, (await session.get(input, options)).data.data),
      fork: async (input, options) => sessionOf((await session.fork(input, options)).data.data),
      rename: async (input, options) => void (await session.rename(input, options)),
      remove: async (input, options) => void (await session.remove(input, options)),
      // `parts` is taken out of the input and replaced by the text, files and agents that
      // `promptOf` makes of it.
      async prompt({ parts, ...input }, options) {
        await session.prompt({ ...input, ...promptOf(parts) }, options)
      },
      async command({ files, ...input }, options) {
        await session.command({ ...input, files: files?.map(attachmentOf) }, options)
      },
      compact: async (input, options) => void (await session.compact(input, options)),
      interrupt: async (input, options) => void (await session.interrupt(input, options)),
      revert: {
        async stage({ sessionID, messageID }, options) {
          // The conversion has to finish first, because the route expects the last message to
          // keep. For messages m1, m2, m3 and a revert to prompt m3, it gets m2. If the lookup
          // fails, nothing is staged.
          const lastKeptID = await lastKeptMessage(session, { sessionID, messageID })
          await session.revert.stage({ sessionID, messageID: lastKeptID }, options)
        },
        // Returns no session, unlike the first-generation API, so the caller can't read the new
        // state from the result.
        async clear(input, options) {
          await session.revert.clear(input, options)
          return {}
        }
      }
    },
    permission: {
      // The location is taken out of the input and passed as `$query_location`, the name these
      // operations of the session have for it. The two question operations below do the same.
      async reply({ location, ...input }, options) {
        await session.permission.reply({ ...input, $query_location: location }, options)
      }
    },
    question: {
      async reply({ location, answers, ...input }, options) {
        await session.question.reply({ ...input, questionV2Reply: { answers }, $query_location: location }, options)
      },
      async reject({ location, ...input }, options) {
        await session.question.reject({ ...input, $query_location: location }, options)
      }
    },
    project: {
      current: async (input, options) => projectOf((await client.project.current(input, options)).data),
      directories: async (input, options) => (await client.project.directories(input, options)).data
    },
    file: {
      list: async (input, options) => (await client.fs.list(input, options)).data,
      find: async (input, options) => (await client.fs.find(input, options)).data
    },
    vcs: {
      status: async (input, options) => (await client.vcs.status(input, options)).data,
      diff: async (input, options) => (await client.vcs.diff(input, options)).data
    },
    integration: {
      async get(input, options) {
        const { data } = (await integration.get(input, options)).data
        // Methods of type "env" are dropped, since the pages know only keys and OAuth. An
        // integration without data gives an empty list.
        return { data: { methods: (data?.methods ?? []).filter((method) => method.type !== "env") } }
      },
      connect: { key: async (input, options) => void (await integration.connect.key(input, options)) },
      oauth: {
        // The request carries an `inputs` object even if the method asked for nothing.
        async connect({ inputs = {}, ...input }, options) {
          return (await integration.connect.oauth({ ...input, inputs }, options)).data
        },
        complete: async (input, options) => void (await integration.attempt.complete(input, options)),
        status: async (input, options) => (await integration.attempt.status(input, options)).data
      }
    },
    mcp: {
      connect: async (input, options) => void (await client.mcp.connect(input, options)),
      disconnect: async (input, options) => void (await client.mcp.disconnect(input, options))
    },
    pty: {
      list: async (input, options) => (await pty.list(input, options)).data,
      create: async (input, options) => (await pty.create(input, options)).data,
      update: async (input, options) => (await pty.update(input, options)).data,
      remove: async (input, options) => void (await pty.remove(input, options))
    }
  }
}

/**
 * Costs further requests only if the session has a revert point, which is then changed from the
 * last message kept to the first prompt hidden.
 */
export const readSession = async (api: SecondClient["session"], session: SessionInfoV2) =>
  sessionOf(await withFirstHiddenPrompt(api, session))

/**
 * Runs the conversions at the same time and keeps the order of the sessions. A single failure
 * rejects the whole list.
 */
export const readSessions = (api: SecondClient["session"], sessions: readonly SessionInfoV2[]) =>
  Promise.all(sessions.map((session) => readSession(api, session)))

/**
 * Flattens the location and fills in fields that the stores' record has but this server doesn't
 * send: the ID serves as slug, and a missing or empty title gets a placeholder.
 */
function sessionOf(session: SessionInfoV2): Session {
  const { id, projectID, parentID, cost, tokens, agent, model, time, location, subpath } = session
  // Takes the files out of the revert point. Without a revert point the rest is an empty object,
  // so the check for "messageID" below leaves the member out of the session.
  const { files: _files, ...revert } = session.revert ?? {}
  return {
    id,
    slug: id,
    projectID,
    directory: location.directory,
    title: session.title || placeholderTitle(session),
    version: "",
    time,
    ...withoutAbsent({ parentID, cost, tokens, agent, model, path: subpath, workspaceID: location.workspaceID }),
    ...("messageID" in revert && { revert })
  }
}

/** Leaves out synthetic texts, because a second-generation server can't mark them as synthetic. */
function promptOf(parts: readonly RequestPart[]) {
  // The remaining texts keep their order and are joined by a blank line, so "a" and "b" become two
  // paragraphs.
  const texts = parts.filter((part) => part.type === "text").filter(({ synthetic }) => !synthetic)
  const agents = parts.filter((part) => part.type === "agent")
  return {
    text: texts.map(({ text }) => text).join("\n\n"),
    files: parts.filter((part) => part.type === "file").map(attachmentOf),
    agents: agents.map(({ name, source }) => ({ name, ...mentionOf(source) }))
  }
}

/**
 * A missing or empty file name is left out, and so is the mention of a file that has no source
 * text.
 */
const attachmentOf = ({ url, filename, source }: FileRequest) => ({
  uri: url,
  ...(filename && { name: filename }),
  ...mentionOf(source?.text)
})

const mentionOf = (span: { value: string; start: number; end: number } | undefined) =>
  span && { mention: { text: span.value, start: span.start, end: span.end } }
