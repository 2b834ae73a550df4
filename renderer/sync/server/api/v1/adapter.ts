// Carries out the operations of the compatible API on the routes of a first-generation server.

import type { PermissionRequest } from "#common/permission.ts"
import type { SharedApi } from "#renderer/sync/server/api/api.ts"
import type { PermissionRequestV2 } from "#renderer/sync/server/api/records.ts"
import type { ClientAt, LegacyClients } from "#renderer/sync/server/api/v1/clients.ts"
import { integrationOperations } from "#renderer/sync/server/api/v1/integration.ts"
import { sessionOperations } from "#renderer/sync/server/api/v1/session.ts"

/**
 * Resolves one client lookup, `at`, and hands it to the session and integration operations, so
 * every group chooses its client by the same rule. The methods below name the fields they send one
 * by one. A call's `location` therefore only selects the client and never ends up in the request
 * itself.
 */
export function createV1Api(legacy: LegacyClients, directory?: string): SharedApi {
  // The first directory that is not null or undefined wins: the one in the call's `location`, then
  // the call's own `directory`, then the adapter's. If all three are missing, `legacy` gets
  // undefined and gives the client of the server as a whole.
  const at: ClientAt = (input) => legacy(input?.location?.directory ?? input?.directory ?? directory)
  return {
    session: sessionOperations(at),
    integration: integrationOperations(at),
    permission: {
      async reply(input, options) {
        const { requestID, reply, message } = input
        await at(input).permission.reply({ requestID, reply, message }, options)
      },
      request: {
        list: async (input, options) => ({
          data: (await at(input).permission.list({}, options)).data.map(permissionRequestV2)
        })
      }
    },
    question: {
      async reply(input, options) {
        await at(input).question.reply({ requestID: input.requestID, answers: input.answers }, options)
      },
      async reject(input, options) {
        await at(input).question.reject({ requestID: input.requestID }, options)
      },
      request: { list: (input, options) => at(input).question.list({}, options).then(located) }
    },
    location: { get: (input, options) => at(input).path.get({}, options).then(bare) },
    project: {
      list: (input, options) => at(input).project.list({}, options).then(bare),
      current: (input, options) => at(input).project.current({}, options).then(bare),
      directories: (input, options) => at(input).project.directories({ projectID: input.projectID }, options).then(bare)
    },
    file: {
      async list(input, options) {
        // A call without a path asks for "", since the route is always given a path.
        const { data } = await at(input).file.list({ path: input?.path ?? "" }, options)
        return { data: data.map(({ path, type }) => ({ path, type })) }
      },
      async find(input, options) {
        const { query, type, limit } = input
        // `dirs` is the text "true" or "false", not a boolean. Without a `type` it stays
        // undefined, so neither kind is excluded by it.
        const dirs = type && (type === "directory" ? "true" : "false")
        // `dirs` alone would mix files among the directories.
        const { data } = await at(input).find.files({ query, dirs, type, limit }, options)
        // The route answers with plain paths. A requested `type` is taken for all of them;
        // otherwise a closing slash or backslash marks a directory: "src/" becomes a directory and
        // "src/a.ts" a file.
        return { data: data.map((path) => ({ path, type: type ?? (/[\\/]$/.test(path) ? "directory" : "file") })) }
      }
    },
    vcs: {
      status: (input, options) => at(input).vcs.status({}, options).then(located),
      async diff(input, options) {
        // Only the name "working" differs on this route, where it is "git". Other modes pass
        // through as they are.
        const mode = input.mode === "working" ? "git" : input.mode
        const { data } = await at(input).vcs.diff({ mode, context: input.context, path: input.path }, options)
        // The defaults stand before the spread, so a patch or status that the server did send
        // replaces them.
        return { data: data.map((diff) => ({ patch: "", status: "modified", ...diff })) }
      }
    },
    mcp: {
      async connect(input, options) {
        await at(input).mcp.connect({ name: input.server }, options)
      },
      async disconnect(input, options) {
        await at(input).mcp.disconnect({ name: input.server }, options)
      }
    },
    pty: {
      list: (input, options) => at(input).pty.list({}, options).then(located),
      async create(input, options) {
        const { command, args, cwd, title, env } = input ?? {}
        const { data } = await at(input).pty.create({ command, args, cwd, title, env }, options)
        // Later calls address a terminal by its id, so an answer without one counts as a failure.
        if (!data?.id) throw new Error("Failed to create terminal")
        return { data }
      },
      async update(input, options) {
        const { ptyID, title, size } = input
        const { data } = await at(input).pty.update({ ptyID, title, size }, options)
        if (!data?.id) throw new Error(`Terminal not found: ${ptyID}`)
        return { data }
      },
      async remove(input, options) {
        await at(input).pty.remove({ ptyID: input.ptyID }, options)
      }
    }
  }
}

/**
 * For operations that return the value itself, as opposed to `located`, which keeps it under
 * `data` and drops the rest of the response.
 */
const bare = <Value>(result: { data: Value }) => result.data
const located = <Value>(result: { data: Value }) => ({ data: result.data })

/**
 * Only names change here: `permission` becomes `action`, `patterns` becomes `resources` and
 * `always` becomes `save`. `source` is left out entirely when no tool made the request.
 */
const permissionRequestV2 = (request: PermissionRequest): PermissionRequestV2 => ({
  id: request.id,
  sessionID: request.sessionID,
  action: request.permission,
  resources: request.patterns,
  save: request.always,
  metadata: request.metadata,
  ...(request.tool && { source: { type: "tool", ...request.tool } })
})
