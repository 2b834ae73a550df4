import { test } from "vitest"
import {
  killEverything,
  killPage,
  killServer,
  killServicesWhileTyping,
  sleepDuringAnAnswer
} from "#test/app/day/interruptions.ts"
import { expectCleanLogs } from "#test/clean-logs.ts"
import { type Desk, openDesk } from "#test/desk.ts"

/** Log entries about the killed process, and about connections to it. */
const killed = [
  /exited|process gone/,
  /Lost the events/,
  /WebSocket connection to .* failed|ERR_CONNECTION_REFUSED/,
  /operation failed \{ code: 'network'/,
  /LaTeX project unavailable/,
  // When a paper is opened, the page asks for its latest compilation.
  /Could not list the compile jobs network/
]

async function runSteps(...steps: ((desk: Desk) => Promise<void>)[]) {
  await using desk = await openDesk({ config: { permission: { "*": "allow", bash: "ask" } } })
  desk.model.say("好")
  await desk.send("你好")
  await desk.page.getByText("好", { exact: true }).waitFor()
  for (const step of steps) await step(desk)
  await expectCleanLogs(desk, { except: killed })
}

test("typed text survives when the local services are killed, and an answer survives when the computer sleeps", () =>
  runSteps(killServicesWhileTyping, sleepDuringAnAnswer))

test("after any process was killed, the app still has everything that it had shown as saved or sent", () =>
  runSteps(killServer, killEverything, killPage))
