// The sidebar with thousands of conversations: while it scrolls, and while an agent works.

import { globSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { setTimeout as sleep } from "node:timers/promises"
import type { Row } from "#bench/side.ts"
import { withDesk } from "#bench/window/timeline.ts"
import type { Session } from "#common/records/session.ts"
import { toRow } from "#server/history/session/row.ts"
import type { Desk } from "#test/desk.ts"

const STEPS = 20
const sidebar = `document.querySelector('[data-component="session-sidebar"]')`

/**
 * The same turn beside ten conversations shows how much of the script time depends on the length
 * of the list.
 */
export const sidebarRows: readonly Row[] = [
  { work: "sidebar: scrolling through 5,000", unit: "fps", ours: measureScrolling(5000), runs: 3 },
  {
    work: "sidebar: script for a step, 5,000",
    unit: "ms",
    ours: measureTurn(5000, "script"),
    beside: measureTurn(10, "script"),
    referenceName: "of 10",
    runs: 3
  },
  { work: `sidebar: changes in ${STEPS} steps`, unit: "nodes", ours: measureTurn(5000, "changes"), runs: 1 }
]

/** Scrolls for three seconds by four rows a frame. */
function measureScrolling(count: number) {
  return withDesk(async (desk) => {
    await addConversations(desk, count)
    // The position follows from the frame count, so each run starts at the top again. At 60 frames
    // a second it covers 180 × 120 = 21,600 pixels, or 720 rows, and doesn't reach the end of
    // 5,000.
    return () =>
      desk.page.evaluate<number>(`new Promise((done) => {
        const [viewport, begun] = [${sidebar}.querySelector("[data-scrollable]"), performance.now()]
        let frames = 0
        requestAnimationFrame(function scroll() {
          viewport.scrollTop = ++frames * 120
          if (performance.now() - begun < 3000) requestAnimationFrame(scroll)
          else done((1000 * frames) / (performance.now() - begun))
        })
      })`)
  })
}

/** Measures the steps of a turn in a conversation that is not shown, without the beginning and the end of the turn. */
function measureTurn(count: number, figure: "script" | "changes") {
  return withDesk(async (desk) => {
    const { id } = await addConversations(desk, count)
    const debug = await desk.page.context().newCDPSession(desk.page)
    await debug.send("Performance.enable")
    // The metric is a running total in seconds, so a figure is the difference of two readings. It
    // needs the domain enabled above.
    const scriptMs = async () =>
      1000 * (await debug.send("Performance.getMetrics")).metrics.find(({ name }) => name === "ScriptDuration")!.value
    // Installed after the conversations are added, because that reloads the page and would discard
    // the observer. It adds up mutation records, and the counter is set to 0 in each run.
    await desk.page.evaluate(`new MutationObserver((changes) => (window.changes += changes.length))
      .observe(${sidebar}, { subtree: true, childList: true, attributes: true, characterData: true })`)
    async function waitForRequests(times: number) {
      while (desk.model.requests.length < times) await sleep(20)
    }

    return async () => {
      const first = Promise.withResolvers<void>()
      const last = Promise.withResolvers<void>()
      const before = desk.model.requests.length
      const steps = Array.from({ length: STEPS }, (_, step) => ({ call: "glob", with: { pattern: `${step}.tex` } }))
      // The model holds back its first call until "first" resolves and its closing text until
      // "last" does. In between lie exactly the 20 calls, without the start and end of the turn.
      desk.model.say([{ wait: first.promise }, steps[0]!], ...steps.slice(1), [{ wait: last.promise }, "完成"])
      // Awaited only at the end of the run, since the turn can't finish while the model is held
      // back.
      const turn = desk.client.session.prompt({ sessionID: id, parts: [{ type: "text", text: "查找" }] })
      await waitForRequests(before + 1)
      await desk.page.locator('[data-status="generating"]').waitFor()
      await desk.page.evaluate("window.changes = 0")
      const begun = await scriptMs()
      first.resolve()
      // Each call leads to a further request, so request 21 of this turn means that all 20 calls
      // have been answered.
      await waitForRequests(before + STEPS + 1)
      const figures = {
        script: ((await scriptMs()) - begun) / STEPS,
        changes: await desk.page.evaluate<number>("changes")
      }
      // The turn has to end before the run does, or the next one would begin in a busy
      // conversation.
      last.resolve()
      await turn
      return figures[figure]
    }
  })
}

/** Creates the conversations, five in each project, so that each has a row in the sidebar. Returns the latest. */
async function addConversations(desk: Desk, count: number) {
  // One conversation is created through the client, and its record serves as the template for the
  // others, which go straight into the database.
  const latest: Session = (await desk.client.session.create({ title: "苍鹭" })).data
  const [path] = globSync(join(desk.app.userData, "**/kestrune*.db"))
  // The application has the same database open, so a lock is waited for up to ten seconds. The
  // connection closes when the function ends.
  using database = new DatabaseSync(path!, { timeout: 10_000 })
  // The names come from the same function as the values below, so both lists have the same order
  // as long as its keys don't vary.
  const columns = Object.keys(toRow(latest))
  const insert = database.prepare(`INSERT INTO session (${columns.join()}) VALUES (${columns.map(() => "?").join()})`)
  // A single transaction spares a commit for each of the thousands of rows.
  database.exec("BEGIN")
  for (let index = 1; index < count; index++) {
    // The later the index, the older the update, so the created conversation stays the newest.
    const time = { created: index, updated: latest.time.updated - index }
    const place = { directory: join(desk.home, `课题 ${Math.floor(index / 5)}`), title: `第 ${index} 次观察的记录` }
    insert.run(...Object.values(toRow({ ...latest, ...place, id: `${latest.id}${index}`, time })))
  }
  database.exec("COMMIT")
  // The rows were written without the page's knowledge, so it has to load the list again.
  // Conversation 1 is the newest of the inserted ones, and its link shows that they have arrived.
  await desk.page.reload()
  await desk.page.getByRole("link", { name: "第 1 次观察的记录" }).waitFor()
  return latest
}
