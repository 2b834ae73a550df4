// Every operation with its route on a second-generation server. It is also the shape of the compatible API.

import type { ServerApi } from "#renderer/sync/server/api/api.ts"

/** A route that ends in " data" wraps its answer in a member of that name, which the caller does not get. */
type Route = `${"GET" | "POST" | "PUT" | "DELETE"} /api/${string}`

/**
 * Walks the API type recursively: a function becomes a route, and any other member is taken for a
 * group and mapped again. `session.list` is therefore a single string, while `session.revert` is
 * an object of strings. A required operation that is added to `ServerApi` without a route here
 * fails to compile.
 */
type Routes<Api> = {
  /**
   * Parameters of type `never` let functions with any parameters match. With a stricter parameter
   * type, some operations could fail the test and be mapped like a group.
   */
  readonly [Name in keyof Api]: Api[Name] extends (...input: never) => unknown ? Route : Routes<Api[Name]>
}

/**
 * A name in braces matches a member of the operation's input, such as `projectID` for
 * `project.directories`. The ending " data" changes what the caller gets: `session.get` has it and
 * yields the session itself, while `session.list` lacks it because its caller also needs the
 * cursor that stands beside the data. Adding or removing the ending therefore changes the result
 * type of an operation. `complete` and `status` of a sign-in are addressed by the attempt alone,
 * without the integration.
 */
export const routes: Routes<ServerApi> = {
  session: {
    list: "GET /api/session",
    active: "GET /api/session/active data",
    create: "POST /api/session data",
    get: "GET /api/session/{sessionID} data",
    message: "GET /api/session/{sessionID}/message/{messageID} data",
    fork: "POST /api/session/{sessionID}/fork data",
    rename: "POST /api/session/{sessionID}/rename",
    remove: "DELETE /api/session/{sessionID}",
    prompt: "POST /api/session/{sessionID}/prompt data",
    command: "POST /api/session/{sessionID}/command data",
    compact: "POST /api/session/{sessionID}/compact data",
    interrupt: "POST /api/session/{sessionID}/interrupt",
    revert: {
      stage: "POST /api/session/{sessionID}/revert/stage",
      clear: "POST /api/session/{sessionID}/revert/clear",
      commit: "POST /api/session/{sessionID}/revert/commit"
    }
  },
  message: { list: "GET /api/session/{sessionID}/message" },
  permission: {
    reply: "POST /api/session/{sessionID}/permission/{requestID}/reply",
    request: { list: "GET /api/permission/request" }
  },
  question: {
    reply: "POST /api/session/{sessionID}/question/{requestID}/reply",
    reject: "POST /api/session/{sessionID}/question/{requestID}/reject",
    request: { list: "GET /api/question/request" }
  },
  location: { get: "GET /api/location" },
  project: {
    list: "GET /api/project",
    current: "GET /api/project/current",
    directories: "GET /api/project/{projectID}/directories"
  },
  file: { list: "GET /api/fs/list", find: "GET /api/fs/find" },
  vcs: { status: "GET /api/vcs/status", diff: "GET /api/vcs/diff" },
  provider: { list: "GET /api/provider" },
  model: { list: "GET /api/model", default: "GET /api/model/default" },
  agent: { list: "GET /api/agent" },
  command: { list: "GET /api/command" },
  reference: { list: "GET /api/reference" },
  integration: {
    get: "GET /api/integration/{integrationID}",
    connect: { key: "POST /api/integration/{integrationID}/connect/key" },
    oauth: {
      connect: "POST /api/integration/{integrationID}/connect/oauth",
      complete: "POST /api/integration/attempt/{attemptID}/complete",
      status: "GET /api/integration/attempt/{attemptID}"
    }
  },
  mcp: {
    list: "GET /api/mcp",
    connect: "POST /api/mcp/{server}/connect",
    disconnect: "POST /api/mcp/{server}/disconnect",
    resource: { catalog: "GET /api/mcp/resource" }
  },
  pty: {
    list: "GET /api/pty",
    create: "POST /api/pty",
    update: "PUT /api/pty/{ptyID}",
    remove: "DELETE /api/pty/{ptyID}"
  }
}
