// Smart approval in the real window: the page hands the agent's requests over, and shows those that are left to the user.

import { existsSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import * as z from "zod/mini"
import { openCloud } from "#test/cloud/cloud.ts"
import { openDesk } from "#test/desk.ts"
import { ask } from "./shell/bridge.ts"

/**
 * The only part of the gateway's request that the answer below needs.
 */
const Asked = z.object({ messages: z.array(z.object({ content: z.string() })) })

test("requests that wait when smart approval is switched on are reviewed once, and a reload switches it off", async () => {
  await using cloud = await openCloud()
  const config = { permission: { "*": "ask" } } as const
  await using desk = await openDesk({ cloud, config, env: cloud.gatewayEnv, files: { "notes.txt": "绿地" } })
  const { page, client, project } = desk
  // Plays the reviewer: the second message holds the request as JSON, and its ID goes back with
  // the decision. Only 乙.md is left to the user; 甲.md and the command are approved.
  cloud.answer("POST", "/gateway/chat/completions", async ({ json }) => {
    const { requestID, resources } = JSON.parse((await json(Asked)).messages[1]!.content)
    const decision = resources[0] === "乙.md" ? "ask_user" : "approve_once"
    return { choices: [{ message: { content: JSON.stringify({ requestID, decision, reason: "好" }) } }] }
  })
  const write = (name: string) => ({ call: "write", with: { filePath: join(project, name), content: "绿地" } })
  // All three calls come in one answer, so their requests are waiting together before the mode is
  // switched on.
  desk.model.say([write("甲.md"), write("乙.md"), { call: "bash", with: { command: "cat notes.txt" } }], "写好了")
  await desk.send("整理笔记")
  const pending = async () => (await client.permission.list()).data
  await expect.poll(async () => (await pending()).length).toBe(3)

  const sessionID = (await pending())[0]!.sessionID
  const { url: serverURL } = await ask(page, "awaitInitialization")
  const mode = JSON.stringify({ serverURL, sessionID, directory: project, enabled: true })
  // As the control does it: the page knows of the mode before the desktop has switched it on.
  await page.evaluate(`(async () => {
    const announce = () => dispatchEvent(new CustomEvent("quorvel:approval-mode", { detail: ${mode} }))
    announce()
    await api.quorvel.approval.setMode(...${JSON.stringify([sessionID, project, true])})
    announce()
  })()`)
  // The two approved requests leave the list, and the file then written shows that the approval
  // took effect.
  await expect.poll(async () => (await pending()).map(({ patterns }) => patterns[0])).toEqual(["乙.md"])
  await expect.poll(() => existsSync(join(project, "甲.md"))).toBe(true)
  const state = () => ask(page, "quorvel.approval.state", sessionID, project)
  // Reviews may finish in any order, so the values are sorted, which puts false first. The false
  // one belongs to 乙.md, the request that was not settled.
  await expect
    .poll(async () => (await state()).records.map(({ applied }) => applied).sort())
    .toEqual([false, true, true])
  // The mode is announced twice, yet three requests lead to three reviews and not to six.
  expect(cloud.seen("POST", "/gateway/chat/completions")).toHaveLength(3)
  await page.getByText("乙.md").last().waitFor()

  await page.reload()
  // The bridge has to be back after the reload before the state can be asked for.
  await page.waitForFunction(() => "api" in globalThis)
  expect(await state()).toEqual({ enabled: false, records: [] })
  expect(desk.app.errors).toEqual([])
})
