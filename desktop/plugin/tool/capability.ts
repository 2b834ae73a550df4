// The tools that list, call and export the cloud's capabilities by name.

import * as z from "zod/mini"
import { capabilities, type CapabilityName, groupOf, isCapabilityName } from "#common/cloud/capabilities.ts"
import { type JsonRecord, recordOf, textOf } from "#common/json.ts"
import { excerptLatexLog, pdfFaultsIn } from "#common/latex/log.ts"
import { LOCAL_BACKEND } from "#common/product.ts"
import { toolFailure } from "#common/tool/tool-failure.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { ecosystemRequest } from "#desktop/cloud/capability/build.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { importRejected } from "#desktop/cloud/import/failure.ts"
import { isCompiling } from "#desktop/cloud/latex/pdf.ts"
import type { ImageReuse } from "#desktop/cloud/writing/image.ts"
import { saveTo } from "#desktop/plugin/tool/file.ts"
import { publishCapabilityChanges } from "#desktop/plugin/tool/latex/publish-changes.ts"
import { proposeText } from "#desktop/plugin/tool/latex/rewrite.ts"
import { askToRead, askToWrite, tool, type ToolScope } from "#desktop/plugin/tool/tool.ts"
import { waitForEnd } from "#desktop/plugin/tool/wait.ts"

/** For each capability that costs money, the one that tells whether a call was carried out. */
const RECEIPTS: Partial<Record<CapabilityName, CapabilityName>> = {
  "writing.image_generate": "writing.images",
  "orrinford.evaluate": "orrinford.history"
}

/**
 * Compared with the length of a string, so it counts UTF-16 units, not bytes.
 */
const MAX_LOG_LENGTH = 16_000
const MAX_ERRORS = 20

/**
 * The parameters differ from one capability to the next, so this schema lets any keys through.
 */
const capabilityArguments = { name: z.string(), parameters: z.optional(z.looseObject({})) }

const ecosystem = tool({
  description: `Lists the Quorvel capabilities that quorvel_action and quorvel_export can call, with their parameters ("?" marks an optional one). group narrows the list, for example "latex".`,
  args: { group: z.optional(z.string()) },
  async call({ group }, { client }) {
    const offered = capabilitiesFor(client)
    const items = offered
      .filter((name) => !group || groupOf(name) === group)
      .map((name) => {
        const { effect, parameters, response } = capabilities[name]
        // Names the tool whose ask accepts the capability; the other one refuses it.
        return { name, effect, parameters, tool: response === "file" ? "quorvel_export" : "quorvel_action" }
      })
    // The groups come from all that is offered, not from the narrowed list. A misspelled group
    // therefore gives no items, but still shows which groups there are.
    return { groups: [...new Set(offered.map(groupOf))], items, total: items.length }
  }
})

const action = tool({
  description: `Calls one Quorvel capability by its name, with its parameters; quorvel_ecosystem lists them.
For LaTeX: latex.projects lists the user's projects. latex.compile {project_id} only queues a job: latex.status {project_id} waits for it up to half a minute and tells how it ended, and the errors and gaps of the PDF; latex.log {project_id, job_id} tells more. A "success" with errors has a PDF with faults: mend them. Change a paper's text with quorvel_latex_edit. latex.write takes the whole new text of a file, and only proposes what differs: the file changes when the user accepts. latex.accept is only for when the user asks you to accept.
A write whose outcome is unconfirmed may have happened: look before you repeat it.`,
  args: capabilityArguments,
  ask({ name, parameters = {} }) {
    const { effect, response } = ecosystemRequest(name, parameters)
    if (response === "file") throw toolFailure("invalid", "该能力返回文件，请使用 quorvel_export")
    // Any effect other than "read" is asked for as a write.
    return (effect === "read" ? askToRead : askToWrite)(`${effect}:${name}`, { name, parameters })
  },
  call: ({ name, parameters = {} }, scope) => callCapability(name, parameters, scope)
})

const exportFile = tool({
  description: `Saves a file of Quorvel on the user's computer. name is "latex.pdf" (the newest compiled PDF) or "latex.download" (the sources as a ZIP), both with parameters {project_id}, or another file capability of quorvel_ecosystem.
destination is the file's path, absolute or relative to the working directory. An existing file is replaced only with overwrite true.`,
  args: { ...capabilityArguments, destination: z.string().check(z.minLength(1)), overwrite: z.optional(z.boolean()) },
  ask({ name, parameters = {}, destination }) {
    // This check stands in ask rather than in call, so that the user isn't asked about an export
    // that can't work.
    if (ecosystemRequest(name, parameters).response !== "file")
      throw toolFailure("invalid", "该能力不返回文件，请使用 quorvel_action")
    return askToWrite(`export:${name}`, { name, parameters, destination })
  },
  savesFile: () => true,
  async call({ name, parameters = {}, ...target }, scope) {
    const { client, options } = scope
    // The request is passed as a function, so that it isn't sent before the user has been asked
    // and the target checked.
    const saved = await saveTo(scope, target, () => client.ecosystemFile(name, parameters, options))
    // The first two fields repeat path and bytes under other names. The spread must stay, because
    // the conversation's list of files reads the original ones.
    return { destination: saved.path, size: saved.bytes, ...saved }
  }
})

export const capabilityTools = { ecosystem, action, export: exportFile }

/** Calls a capability. The parameters were already checked before the user was asked. */
export async function callCapability(name: string, parameters: JsonRecord, scope: ToolScope) {
  const { client, options } = scope
  if (name === "latex.write") return proposeText(parameters, scope)
  // These consist of several requests, which check the current state in between.
  if (name === "writing.image_insert" || name === "latex.image_import")
    return client.reuseGeneratedImage(name, parameters as unknown as ImageReuse, options)
  // Reads the jobs until isCompiling no longer holds or the wait runs out, so the newest job may
  // still be running afterwards. The answer remains a list, but with that job alone. If there is
  // none, the answer is passed on as it came.
  if (name === "latex.status") {
    const read = () => client.ecosystem(name, parameters, options)
    const jobs = await waitForEnd(read, (jobs) => !isCompiling(jobs), options.signal)
    const job = newestJob(jobs)
    return job ? [{ ...job, ...(await pdfFaults(job, parameters, scope)) }] : jobs
  }
  try {
    const answer = await client.ecosystem(name, parameters, options)
    if (name === "latex.log") return withoutLongLog(answer)
    // Reached only when the call has succeeded, so a failed one publishes no changes.
    publishCapabilityChanges(scope, name, parameters, answer)
    return name === "latex.compile" ? { ...recordOf(answer), ...(await noteOnProposals(parameters, scope)) } : answer
  } catch (cause) {
    // A cancelled call throws its abort reason, before the failure could be reported as an
    // unconfirmed result.
    options.signal.throwIfAborted()
    const receipt = isCapabilityName(name) && RECEIPTS[name]
    // Without a receipt there is no capability to check with, so the error goes on unchanged, as
    // does one that importRejected recognises. After a failed writing.image_generate, the new
    // message names writing.images instead.
    if (!receipt || importRejected(cause)) throw cause
    // The client's error message suggests to try again, which could cost the user twice.
    const reason = `${name} 的结果未获确认，可能已经执行并计费`
    throw new Error(`${reason}；请先用 quorvel_action 的 ${receipt} 核对，不要重复提交`, { cause })
  }
}

/** The model may take its own proposals for a part of the paper. */
async function noteOnProposals({ project_id }: JsonRecord, { client, options }: ToolScope) {
  // The compile has already been queued at this point. A failure to list the proposals must not
  // turn its answer into an error, so it is swallowed.
  const answer = await client.ecosystem("latex.pending", { project_id }, options).catch(() => undefined)
  const count = recordsOf(recordOf(answer)["batches"]).flatMap(({ actions }) => recordsOf(actions)).length
  // With no proposals this is false, which adds no field when callCapability spreads it.
  return count > 0 && { not_in_pdf: `${count} proposed edits that the user has not accepted yet` }
}

/**
 * Leaves out the earlier compilations, which would be listed again after each new one, and the address of the PDF, which
 * only this program can open.
 */
function newestJob(jobs: unknown) {
  // Date.parse gives NaN for a missing or unreadable time, and a comparison with NaN would leave
  // the order undefined. As 0, such a job ranks as the oldest.
  const createdAt = (job: JsonRecord) => Date.parse(textOf(job["created_at"])) || 0
  const [newest] = recordsOf(jobs).toSorted((one, other) => createdAt(other) - createdAt(one))
  if (newest === undefined) return undefined
  const { pdf_url: _, ...job } = newest
  return job
}

/** TeX makes a PDF in spite of most errors. */
async function pdfFaults({ id, status }: JsonRecord, { project_id }: JsonRecord, { client, options }: ToolScope) {
  // Only a job that ended in success is looked into; for others the log isn't requested.
  if (status !== "success") return {}
  // The compile has succeeded, even if its log can't be had.
  const answer = await client.ecosystem("latex.log", { project_id, job_id: id }, options).catch(() => undefined)
  const { errors, log_text: log } = recordOf(answer)
  const faults = pdfFaultsIn(textOf(log))
  // Of 35 errors the first 20 are kept, and an empty list adds no field. The faults from the log
  // are spread last, so they win if both have a field of the same name.
  return Array.isArray(errors) && errors.length > 0 ? { errors: errors.slice(0, MAX_ERRORS), ...faults } : faults
}

/** Long results lose their end, which would often be the error. */
function withoutLongLog(answer: unknown) {
  const { log_text: log, ...rest } = recordOf(answer)
  // A log of exactly 16,000 characters still passes whole. An answer whose log isn't text is
  // returned untouched too.
  if (typeof log !== "string" || log.length <= MAX_LOG_LENGTH) return answer
  return { ...rest, log_truncated: true, log_text: excerptLatexLog(log, MAX_LOG_LENGTH) }
}

function capabilitiesFor({ backend }: QuorvelClient) {
  // The local backend is left with the latex group except for latex.image_import: latex.compile
  // stays, writing.images goes.
  const isLocal = (name: CapabilityName) => groupOf(name) === "latex" && name !== "latex.image_import"
  // Object.keys yields plain strings, so the first filter is also what narrows their type to
  // CapabilityName.
  return Object.keys(capabilities)
    .filter(isCapabilityName)
    .filter((name) => backend !== LOCAL_BACKEND || isLocal(name))
}
