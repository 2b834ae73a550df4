import { test } from "vitest"
import {
  everythingKilled,
  pageKilled,
  serverKilled,
  servicesKilledWhileTyping,
  sleepDuringAnAnswer
} from "#test/app/day/interruptions.ts"
import { type Desk, openDesk } from "#test/desk.ts"
import { expectQuiet } from "#test/quiet.ts"

/** That a process has gone, and what the others say who were speaking to it. */
const killed = [
  /exited|process gone/,
  /Lost the events/,
  /WebSocket connection to .* failed|ERR_CONNECTION_REFUSED/,
  /operation failed \{ code: 'network'/,
  /LaTeX project unavailable/,
  // A paper that is being opened asks how it was last compiled.
  /Could not list the compile jobs network/
]

async function live(...steps: ((desk: Desk) => Promise<void>)[]) {
  await using desk = await openDesk({ config: { permission: { "*": "allow", bash: "ask" } } })
  desk.model.say("好")
  await desk.send("你好")
  await desk.page.getByText("好", { exact: true }).waitFor()
  for (const step of steps) await step(desk)
  await expectQuiet(desk, { except: killed })
}

test("what is typed outlives the services, and a sleeping computer loses no answer", () =>
  live(servicesKilledWhileTyping, sleepDuringAnAnswer))

test("the app comes back with all that it has shown as saved or sent, whichever process is killed", () =>
  live(serverKilled, everythingKilled, pageKilled))
