// The API of the pages on a first-generation server.

import type { KestruneClient } from "#common/client/client.ts"
import { guessMime } from "#common/file-name/media-type.ts"
import type { FileRequest } from "#common/records/message.ts"
import type { ServerApi } from "#renderer/sync/server/api/api.ts"
import { type ClientAt, signInOperations } from "#renderer/sync/server/api/first-sign-in.ts"

/** Returns the client of a directory, or of the server as a whole. */
export type FirstClients = (directory?: string) => KestruneClient<true>

/**
 * Builds thin wrappers around the first-generation client. A wrapper picks the named fields out of
 * its input, so that `location` and `directory` choose the client but are not sent as parameters
 * of the operation, and it hands `options` on unchanged.
 */
export function createFirstApi(clients: FirstClients, directory?: string): ServerApi {
  // The location of the call wins, then its plain `directory`, then the directory this API was
  // created for. If all three are undefined, `clients` returns the client of the server as a
  // whole.
  const clientAt: ClientAt = (input) => clients(input?.location?.directory ?? input?.directory ?? directory)
  return {
    session: sessionOperations(clientAt),
    integration: signInOperations(clientAt),
    permission: {
      async reply(input, options) {
        const { requestID, reply, message } = input
        await clientAt(input).permission.reply({ requestID, reply, message }, options)
      }
    },
    question: {
      async reply(input, options) {
        await clientAt(input).question.reply({ requestID: input.requestID, answers: input.answers }, options)
      },
      async reject(input, options) {
        await clientAt(input).question.reject({ requestID: input.requestID }, options)
      }
    },
    project: {
      current: (input, options) => clientAt(input).project.current({}, options).then(body),
      directories: (input, options) =>
        clientAt(input).project.directories({ projectID: input.projectID }, options).then(body)
    },
    file: {
      async list(input, options) {
        const { data } = await clientAt(input).file.list({ path: input?.path ?? "" }, options)
        // Only these two fields reach the pages, so further fields of the server's entries can't
        // become something the pages rely on.
        return { data: data.map(({ path, type }) => ({ path, type })) }
      },
      async find(input, options) {
        const { query, type, limit } = input
        // The route takes this flag as text. "directory" gives "true", "file" gives "false", and
        // without a type it stays undefined, so that both kinds can come back.
        const dirs = type && (type === "directory" ? "true" : "false")
        // With `dirs` alone, the answer would also contain files.
        const { data } = await clientAt(input).find.files({ query, dirs, type, limit }, options)
        // The answer holds bare paths. A requested type applies to each of them, otherwise a
        // trailing slash or backslash marks a directory: "src/" becomes a directory and "src/a.ts"
        // a file.
        return { data: data.map((path) => ({ path, type: type ?? (/[\\/]$/.test(path) ? "directory" : "file") })) }
      }
    },
    vcs: {
      status: (input, options) => clientAt(input).vcs.status({}, options),
      async diff(input, options) {
        // This route calls the mode "working" by the name "git". Other modes pass unchanged.
        const mode = input.mode === "working" ? "git" : input.mode
        const { data } = await clientAt(input).vcs.diff({ mode, context: input.context, path: input.path }, options)
        // The defaults stand before the spread, so a patch or status from the server replaces
        // them. Reversing the order would blank out real patches.
        return { data: data.map((diff) => ({ patch: "", status: "modified", ...diff })) }
      }
    },
    mcp: {
      async connect(input, options) {
        await clientAt(input).mcp.connect({ name: input.server }, options)
      },
      async disconnect(input, options) {
        await clientAt(input).mcp.disconnect({ name: input.server }, options)
      }
    },
    pty: {
      list: (input, options) => clientAt(input).pty.list({}, options),
      async create(input, options) {
        const { command, args, cwd, title, env } = input ?? {}
        const { data } = await clientAt(input).pty.create({ command, args, cwd, title, env }, options)
        // Covers both a missing answer and a terminal without an ID. Later calls address a
        // terminal by its ID, so one without it would be of no use to the caller.
        if (!data?.id) throw new Error("Failed to create terminal")
        return { data }
      },
      async update(input, options) {
        const { ptyID, title, size } = input
        const { data } = await clientAt(input).pty.update({ ptyID, title, size }, options)
        if (!data?.id) throw new Error(`Terminal not found: ${ptyID}`)
        return { data }
      },
      async remove(input, options) {
        await clientAt(input).pty.remove({ ptyID: input.ptyID }, options)
      }
    }
  }
}

/** The route has no pagination, and without a limit it returns only 100 sessions. */
const ALL_SESSIONS = 1_000_000_000

/**
 * `create`, `get`, `fork` and `revert.clear` unwrap the answer to the session itself. The other
 * changes wait for the request and return nothing, so a failure still reaches the caller as a
 * rejection.
 */
function sessionOperations(clientAt: ClientAt): ServerApi["session"] {
  return {
    async list(input = {}, options) {
      const { directory, search, limit = ALL_SESSIONS } = input
      // Only a `parentID` of null asks for root sessions. Otherwise `false || undefined` gives
      // undefined, which leaves the filter unset instead of sending false.
      const filter = { roots: input.parentID === null || undefined, search, limit }
      // A search that names no directory goes to the experimental route, on the client for this
      // API's own directory. The comparison with undefined means that an empty search text still
      // counts as a search, while an empty directory counts as none.
      const { data } =
        !directory && search !== undefined
          ? await clientAt().experimental.session.list(filter, options)
          : await clientAt(input).session.list(filter, options)
      // Everything comes in one answer, so the cursor names no further page and a caller that
      // follows `next` stops here.
      return { data, cursor: {} }
    },
    create(input, options) {
      const { title, agent, model } = input ?? {}
      return clientAt(input).session.create({ title, agent, model }, options).then(body)
    },
    get: (input, options) => clientAt(input).session.get({ sessionID: input.sessionID }, options).then(body),
    fork: (input, options) =>
      clientAt(input).session.fork({ sessionID: input.sessionID, messageID: input.messageID }, options).then(body),
    async rename(input, options) {
      await clientAt(input).session.update({ sessionID: input.sessionID, title: input.title }, options)
    },
    async remove(input, options) {
      await clientAt(input).session.delete({ sessionID: input.sessionID }, options)
    },
    // The pages choose the message ID and send it as `id`. The parts go along as they are, whereas
    // the second-generation API has to split them into text, files and agents.
    async prompt(input, options) {
      const { sessionID, id: messageID, agent, model, variant, parts } = input
      await clientAt(input).session.promptAsync({ sessionID, messageID, agent, model, variant, parts }, options)
    },
    async command(input, options) {
      const { sessionID, id: messageID, command, arguments: typed = "", agent, model, files } = input
      // This route wants the model as one string with the variant beside it: provider "a" and
      // model "b" become "a/b". Without a model both members are undefined.
      const choice = { agent, model: model && `${model.providerID}/${model.id}`, variant: model?.variant }
      const request = { sessionID, messageID, command, arguments: typed, ...choice, parts: files?.map(filePart) }
      await clientAt(input).session.command(request, options)
    },
    async compact(input, options) {
      // The model of this call names its field `modelID`, while the model of a command names it
      // `id`.
      const { providerID, modelID } = input.model
      await clientAt(input).session.summarize({ sessionID: input.sessionID, providerID, modelID }, options)
    },
    async interrupt(input, options) {
      await clientAt(input).session.abort({ sessionID: input.sessionID }, options)
    },
    revert: {
      // The ID of the first prompt to hide goes to the server as it is. Only a second-generation
      // server needs it converted to the last message to keep.
      async stage(input, options) {
        await clientAt(input).session.revert({ sessionID: input.sessionID, messageID: input.messageID }, options)
      },
      clear: (input, options) => clientAt(input).session.unrevert({ sessionID: input.sessionID }, options).then(body)
    }
  }
}

/**
 * Passed to `then`, so it runs only on success and a rejected request goes through untouched.
 */
const body = <Value>(result: { data: Value }) => result.data

/** A mentioned file has the type of text, although it can be a PDF. */
const filePart = ({ url, mime, filename }: FileRequest): FileRequest => ({
  type: "file",
  mime: mime === "text/plain" ? guessMime(url) : mime,
  url,
  ...(filename && { filename })
})
