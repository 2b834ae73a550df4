// The tools for starting work on a paper: reading the open file, listing the editing operations, and creating a
// project.

import * as z from "zod/mini"
import { recordOf } from "#common/json.ts"
import { LATEX_ENGINE_QUESTION, LATEX_ENGINES, OFFERED_ENGINES } from "#common/latex/engine.ts"
import { isNativeOperation, LATEX_NATIVE_OPERATIONS } from "#common/latex/native-operations.ts"
import { dropNoise } from "#common/tool/argument-schema.ts"
import { NATIVE_ARGUMENTS } from "#desktop/cloud/latex/native-schema.ts"
import { projectOf } from "#desktop/cloud/latex/project.ts"
import { askToRead, askToWrite, tool } from "#desktop/plugin/tool/tool.ts"

/**
 * With no file open, the answer is a normal result with selected false and a hint where to find
 * projects, not an error.
 */
export const latexCurrent = tool({
  description: `Reads the LaTeX file that the user has open beside this conversation: project_id, path, version and content. Call it first when the user speaks of "this paper" or "this file".
LaTeX projects are not in the working directory: file and shell tools can't reach them. Use quorvel_latex_edit to read more and to propose changes.`,
  args: {},
  ask: () => askToRead("latex:current"),
  async call(_, { client, context, options }) {
    const selection = await client.latexSelection(context.sessionID, undefined, options.userID)
    if (!selection)
      return {
        selected: false,
        message: "当前对话没有打开 LaTeX 文件；可用 quorvel_action 的 latex.projects 查看项目。"
      }
    const { projectID, path } = selection
    // The selection gives only the place; version and content come from one read. They belong
    // together, because edits by range name the version that their offsets were taken from.
    const { version, content, mime_type } = recordOf(await client.latexRead(projectID, path, options))
    return { selected: true, project_id: projectID, path, version, mime_type, content }
  }
})

export const latexTools = tool({
  description: "Lists the operations that quorvel_latex_edit can run, each with the JSON schema of its arguments.",
  args: {},
  ask: () => askToRead("latex:tools"),
  async call(_, { client, options }) {
    const { operations } = await client.latexNativeCatalog(options.signal)
    return {
      operations: operations.flatMap(({ name, description }) => {
        // The list comes from the service, which may name operations that have no argument schema
        // here. These are left out, since the lookup below needs one.
        if (!isNativeOperation(name)) return []
        // The input side of the schema is what the model has to send: an argument with a default,
        // for instance, isn't listed as required.
        const { properties, required } = z.toJSONSchema(NATIVE_ARGUMENTS[name], { io: "input", override: dropNoise })
        return { name, effect: LATEX_NATIVE_OPERATIONS[name], description, arguments: properties, required }
      })
    }
  }
})

export const latexCreate = tool({
  description: `Creates a LaTeX project with this title and a main file that compiles, and opens it for the user. The tool itself asks the user for the compiler. Then read the main file and write into it with quorvel_latex_edit.`,
  args: { title: z.string().check(z.trim(), z.minLength(1), z.maxLength(200)) },
  ask: ({ title }) => askToWrite("write:latex.create", { title }),
  async call({ title }, { client, context, options }) {
    // The defaults cover an empty list of answers: answer is then undefined, matches no label
    // below, and ends in the error.
    const [[answer] = []] = await context.question({ questions: [LATEX_ENGINE_QUESTION] })
    // The answer is the label that was shown, so it is turned back into the engine's ID. Only
    // offered engines count.
    const engine = OFFERED_ENGINES.find((id) => LATEX_ENGINES[id].label === answer)
    // Thrown before the service is called, so no project is left behind without a chosen compiler.
    if (!engine) throw new Error("未选择编译引擎，没有创建项目")
    const { id, mainFile } = projectOf(await client.ecosystem("latex.create", { title, engine }, options))
    return { project_id: id, title, engine, path: mainFile }
  }
})
