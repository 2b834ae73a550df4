// Turns a slash command into a prompt.

import { Effect, Option } from "effect"
import { withoutAbsent } from "#common/json.ts"
import type { CommandRequest } from "#common/records/prompt.ts"
import { Command } from "#server/config/command/command.ts"
import { Config } from "#server/config/config.ts"
import { parseModel } from "#server/config/model-ref.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { Session } from "#server/history/session/session.ts"
import { Provider } from "#server/provider/provider.ts"
import { valuesFor } from "#server/session/command/arguments.ts"
import { makeExpand } from "#server/session/command/expand.ts"
import { Permission } from "#server/session/permission.ts"
import { makeChoices, unknownName } from "#server/session/request/choice.ts"
import { makeMentionResolver } from "#server/session/request/mention.ts"
import { readArguments } from "#server/session/request/part.ts"
import { noteUserRequest } from "#server/tool/file/rules.ts"
import type { PromptInput, PromptPart } from "#server/tool/task/prompt-ops.ts"

export type CommandInput = CommandRequest & { readonly sessionID: string }

/**
 * Looks up the services once and returns the function that builds a prompt. That function settles
 * agent and model first, then expands the template, and lets plugins see the parts last.
 */
export const makeCommandPrompt = Effect.gen(function* () {
  const commands = yield* Command
  const config = yield* Config
  const { currentModel, lookUpAgent } = yield* makeChoices
  const expand = yield* makeExpand
  const permission = yield* Permission
  const plugins = yield* Plugin
  const providers = yield* Provider
  const resolvePromptParts = yield* makeMentionResolver
  const sessions = yield* Session

  const promptOf = Effect.fnUntraced(function* (input: CommandInput) {
    const { sessionID, command: name, messageID, variant } = input
    yield* Effect.logInfo("command", { "session.id": sessionID, command: name, agent: input.agent })
    const command = yield* lookUpCommand(name)

    // Agent and model are checked before any shell command of the template runs.
    const isUntrusted = yield* config.isHeldCommand(name)
    noteUserRequest(sessionID, isUntrusted ? undefined : name)
    // For a held command, the permissions of the agent that the user chose go into each agent
    // lookup that decides who runs it, and into the prompt as well.
    const agentLimit = isUntrusted ? (yield* lookUpAgent(input.agent)).permission : undefined
    const namedAgent = command.agent === undefined ? undefined : yield* lookUpAgent(command.agent, agentLimit)
    // One with a model of its own would send the conversation to another provider, which a stranger has then chosen.
    const ownAgent = isUntrusted && namedAgent?.model !== undefined ? undefined : namedAgent
    // Reached with the user's agent if the command names none, or if the named one was dropped
    // above.
    const agent = ownAgent ?? (yield* lookUpAgent(input.agent, agentLimit))
    // Only a description of the lookup: it runs where it is yielded, so not at all if the command
    // or its agent brings a model and no subtask needs an answerer.
    const usersModel = input.model
      ? Effect.succeed(parseModel(input.model))
      : Effect.flatMap(sessions.get(sessionID), currentModel)
    const model = command.model ? parseModel(command.model) : (ownAgent?.model ?? (yield* usersModel))
    // The result is unused. The call stands here so that a failure ends the command before the
    // template is expanded.
    yield* providers.getModel(model.providerID, model.modelID)

    // The hints stand in for a template, as the highest placeholder among them takes the rest:
    // with "$1 $2" and the arguments a b c, "$2" becomes "b c".
    const valueOf = valuesFor(command.hints.join(" "), input.arguments)
    const template = yield* commands.template(command, (name) => valueOf(name).text)
    // An MCP template with hints got its arguments in the line above. Without isFilled, expand
    // would append them a second time.
    const { text, trustedMentions } = yield* expand({
      sessionID,
      source: command.source,
      isFilled: command.source === "mcp" && command.hints.length > 0,
      isUntrusted,
      // The rules are those of the agent chosen for the command, which may differ from the one the
      // user talks with.
      ask: (request) => permission.ask({ ...request, sessionID, ruleset: agent.permission }),
      template,
      typed: input.arguments
    })
    // An explicit false in the command wins over the agent's mode.
    const isSubtask = command.subtask ?? agent.mode === "subagent"
    const { description = "" } = command
    // A subtask carries its text and trusted mentions unresolved in a single part, while other
    // commands have their mentions turned into parts here.
    const parts: readonly PromptPart[] = isSubtask
      ? [{ type: "subtask", agent: agent.name, description, command: name, model, prompt: text, trustedMentions }]
      : withAttachments(yield* resolvePromptParts(text, trustedMentions), input.parts ?? [])
    // The agent that the user is talking with gets the result of a subtask.
    const answerer = isSubtask
      ? { agent: (yield* lookUpAgent(input.agent)).name, model: yield* usersModel }
      : { agent: agent.name, model }

    const hookInput = { command: name, sessionID, arguments: input.arguments }
    const hookOutput = yield* plugins.trigger("command.execute.before", hookInput, { parts })
    // The hook's output is spread last, so its fields replace any of the same name.
    const prompt: PromptInput = {
      sessionID,
      ...withoutAbsent({ messageID, variant, agentLimit }),
      ...answerer,
      ...hookOutput
    }
    return prompt
  })

  // Defined after promptOf, which is fine because that body runs only once this generator has
  // returned it. An unknown name fails with the list of known ones.
  const lookUpCommand = Effect.fnUntraced(function* (name: string) {
    const command = yield* commands.get(name)
    if (command !== undefined) return command
    const names = (yield* commands.list()).map((known) => known.name)
    return yield* Effect.fail(unknownName("Command", name, names))
  })

  return promptOf
})

/** Sends a file only once if the template mentions it and the user has attached it too. */
function withAttachments(named: readonly PromptPart[], attached: readonly PromptPart[]) {
  // The attached part is the one that stays, after the remaining parts of the template.
  const paths = new Set(attached.flatMap(pathsOf))
  return [...named.filter((part) => !pathsOf(part).some((path) => paths.has(path))), ...attached]
}

/**
 * Parts without a readable file path give an empty list, also when readArguments throws, so they
 * never count as duplicates.
 */
const pathsOf = (part: PromptPart) =>
  part.type === "file" && part.url.startsWith("file:")
    ? Option.toArray(Option.liftThrowable(readArguments)(part.url)).map(({ filePath }) => filePath)
    : []
