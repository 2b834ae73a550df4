// Collects the evidence about a request from the agent server, the disk and the screen.

import { join, sep } from "node:path"
import { fileURLToPath } from "node:url"
import { optionalText, textOf } from "#common/json.ts"
import type { ToolPart } from "#common/records/message.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import { latestComputerObservation } from "#desktop/approval/evidence/computer.ts"
import type { ApprovalEvidence, ApprovalScope, ToolOperation } from "#desktop/approval/evidence/evidence.ts"
import { operationPath, verifyPaths, writeEffect } from "#desktop/approval/evidence/file.ts"
import { type ReadResearchPage, readSurface } from "#desktop/approval/evidence/surface.ts"
import { COMPUTER_USE } from "#desktop/approval/rule/interaction.ts"
import type { AgentServer } from "#desktop/approval/server.ts"
import { terminalEvidence } from "#desktop/approval/terminal/evidence.ts"

/** Actions look at the last 50 messages only. */
const RECENT_MESSAGES = 50

export async function readEvidence(
  server: AgentServer,
  readPage: ReadResearchPage,
  scope: ApprovalScope,
  requestID: string,
  signal: AbortSignal
): Promise<ApprovalEvidence> {
  const { owner, sessionID, directory } = scope
  const request = await server.pending(scope, requestID, signal)
  const call = request.tool && (await readCall(server, scope, request.tool, signal))
  const operation = call && (await operationOf(server, scope, call.part, signal))
  return {
    owner,
    directory,
    turnID: call?.turnID ?? "",
    // The server uses an empty name for the project's root folder.
    request: {
      id: requestID,
      sessionID,
      action: request.permission,
      resources: request.patterns.map((name) => name || ".")
    },
    instruction: call?.instruction ?? "",
    operation,
    pathsVerified: false,
    ...(operation && (await readOperation(directory, request, operation))),
    isInSettings: request.permission === "edit" && (await isInSettings(server, scope, request, signal)),
    surface: operation && (await readScreen(server, scope, operation, readPage, signal)),
    grantToken: optionalText(request.metadata["latex_approval_token"])
  }
}

/** Returns the tool call, and the prompt for which the agent has made it. */
async function readCall(
  server: AgentServer,
  scope: ApprovalScope,
  { messageID, callID }: NonNullable<PermissionRequest["tool"]>,
  signal: AbortSignal
) {
  const { sessionID } = scope
  const read = (messageID: string) =>
    server.call(scope, signal, (client) => client.session.message({ sessionID, messageID }))
  const { info, parts } = await read(messageID)
  const part = parts.find((part) => part.type === "tool" && part.callID === callID)
  if (info.role !== "assistant" || part?.type !== "tool") return undefined
  const prompt = await read(info.parentID)
  const words = prompt.parts.flatMap((part) => (part.type === "text" && !part.synthetic ? [part.text] : []))
  return { part, turnID: info.parentID, instruction: prompt.info.role === "user" ? words.join("\n") : "" }
}

async function operationOf(
  server: AgentServer,
  scope: ApprovalScope,
  { tool, state }: ToolPart,
  signal: AbortSignal
): Promise<ToolOperation> {
  const { input } = state
  if (!tool.startsWith(COMPUTER_USE) || state.status !== "running") return { tool, input }
  const { sessionID } = scope
  const query = { sessionID, limit: RECENT_MESSAGES }
  const messages = await server.call(scope, signal, (client) => client.session.messages(query))
  return { tool, input, observation: latestComputerObservation(messages, input["app"], state.time.start) }
}

/** Returns evidence only for known tools, because other tools may use the same permission names. */
async function readOperation(directory: string, { permission, metadata }: PermissionRequest, operation: ToolOperation) {
  const { tool, input } = operation
  // A plugin may have changed the arguments of the call. The request's metadata contains the actual ones.
  if (permission === "bash" && tool === "bash") {
    const command = optionalText(input["command"])
    if (command === undefined || metadata["command"] !== command) return undefined
    return { terminal: await terminalEvidence(directory, command, optionalText(input["workdir"])) }
  }

  const path = operationPath(directory, operation)
  // An edit reads the file first.
  const isKnown = permission === "read" ? tool !== "write" : permission === "edit" && tool !== "read"
  if (path === undefined || !isKnown || metadata["filepath"] !== path) return undefined
  if (permission === "read") return { pathsVerified: await verifyPaths(directory, [path], "read") }
  const pathsVerified = await verifyPaths(directory, [path], "edit")
  return { pathsVerified, effect: pathsVerified ? await writeEffect(path, operation) : undefined }
}

/**
 * Returns whether the server's settings refer to the file, for example as instructions, a plugin or the script of an
 * MCP server. Compares only the ends of paths, because a relative path may start in any folder.
 */
async function isInSettings(
  server: AgentServer,
  scope: ApprovalScope,
  { metadata, patterns }: PermissionRequest,
  signal: AbortSignal
) {
  const settings = await server.call(scope, signal, (client) => client.config.get())
  const names = [textOf(metadata["filepath"]), ...patterns].map(normalizePath)
  const files = textsIn(settings).map((text) => normalizePath(pathIn(text)))
  return files.some((file) => names.some((name) => name.endsWith(file)))
}

const textsIn = (value: unknown): string[] =>
  typeof value === "string" ? [value] : Object.values(value ?? {}).flatMap(textsIn)

function pathIn(text: string) {
  if (!text.startsWith("file://")) return text.replace(/^(~|\$HOME)/, "")
  try {
    return fileURLToPath(text)
  } catch {
    // "file://./a.ts" is not a valid URL.
    return text.slice("file://".length)
  }
}

/** Normalizes a path, because some file systems ignore case and Unicode forms. */
const normalizePath = (path: string) => join(sep, path).normalize("NFKC").toLowerCase()

async function readScreen(
  server: AgentServer,
  scope: ApprovalScope,
  operation: ToolOperation,
  readPage: ReadResearchPage,
  signal: AbortSignal
) {
  try {
    const settings = operation.tool.startsWith(COMPUTER_USE)
      ? await server.call(scope, signal, (client) => client.config.get())
      : undefined
    return await readSurface(scope.sessionID, operation, settings?.mcp?.["open-computer-use"], readPage)
  } catch (error) {
    signal.throwIfAborted()
    console.warn("The surface of an action could not be read", error)
    return undefined
  }
}
