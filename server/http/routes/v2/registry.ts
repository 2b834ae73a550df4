// Routes for the agents, commands, skills and references of a location.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { SkillInfo } from "#common/records/skill.ts"
import { AgentInfoV2 } from "#common/records/v2/agent.ts"
import { CommandInfoV2 } from "#common/records/v2/command.ts"
import { ReferenceInfo } from "#common/records/v2/reference.ts"
import { AgentV2 } from "#server/config/v2/agent.ts"
import { CommandV2 } from "#server/config/v2/command.ts"
import { ReferenceV2 } from "#server/config/v2/reference/reference.ts"
import { SkillV2 } from "#server/config/v2/skill.ts"
import { api, operation } from "#server/http/route.ts"
import { Located, LocationMiddleware, withLocation } from "#server/http/v2/location.ts"
import { LocationQuery } from "#server/http/workspace/routing.ts"
import { plainCopy } from "#server/provider/public-info.ts"

/**
 * The name alone decides the path, the operation ID and the texts: "agent" gives /api/agent,
 * v2.agent.list and "List agents". The plural is formed by adding an s, so a name with another
 * plural would read wrongly. The const type parameter keeps the name as a literal type, which lets
 * the compiler match the endpoints with their handlers.
 */
const listEndpoint = <const Name extends string, Item extends Schema.Top>(name: Name, item: Item) =>
  HttpApiEndpoint.get(name, `/api/${name}`, {
    query: LocationQuery,
    success: Located(Schema.Array(item))
  }).annotateMerge(operation(`v2.${name}.list`, `List ${name}s`, `Get the ${name}s of a location.`))

/**
 * Each name here needs a handler under the same key below.
 */
export const RegistryGroup = HttpApiGroup.make("server.registry")
  .add(
    listEndpoint("agent", AgentInfoV2),
    listEndpoint("command", CommandInfoV2),
    listEndpoint("skill", SkillInfo),
    listEndpoint("reference", ReferenceInfo)
  )
  .middleware(LocationMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "registry", description: "What a location offers." }))

/**
 * Commands and skills are sent as their services list them. Agents and references are changed on
 * the way out, because their records can hold credentials, so a new kind of entry needs the same
 * consideration.
 */
export const RegistryHandlers = HttpApiBuilder.group(api.add(RegistryGroup), "server.registry", (handlers) =>
  handlers.handleAll({
    // The headers of an agent's requests may contain a key.
    agent: Effect.fn("AgentHttpApi.list")(() =>
      withLocation(
        Effect.map(
          AgentV2.use((agents) => agents.all()),
          plainCopy
        )
      )
    ),
    command: Effect.fn("CommandHttpApi.list")(() => withLocation(CommandV2.use((commands) => commands.list()))),
    skill: Effect.fn("SkillHttpApi.list")(() => withLocation(SkillV2.use((skills) => skills.list()))),
    reference: Effect.fn("ReferenceHttpApi.list")(() =>
      withLocation(
        Effect.map(
          ReferenceV2.use((references) => references.list()),
          (all) => all.map(withoutPassword)
        )
      )
    )
  })
)

/** Removes the password from the address of a repository. */
function withoutPassword(reference: ReferenceInfo): ReferenceInfo {
  const { source } = reference
  // A local source has no repository address to change, so the record is returned as it is.
  if (source.type === "local") return reference
  // Cuts what stands between the two slashes and the @ sign: "//user:word@host/repo" becomes
  // "//host/repo". The pattern stops at the next slash, so an @ later in the path, as in
  // "//host/repo@v1", stays. The record and its source are copied, which leaves the object from
  // the service with its full address.
  return { ...reference, source: { ...source, repository: source.repository.replace(/\/\/[^/@]*@/, "//") } }
}
