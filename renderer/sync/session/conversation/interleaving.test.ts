// Simulates a server with delayed events, responses that arrive before them, and lost connections.

import { expect, test } from "vitest"
import type { Message, TextPart } from "#common/records/message.ts"
import type { ServerEvent } from "#renderer/sync/server/event/event.ts"
import { answer, event, textPart, userMessage } from "#renderer/test/records.ts"
import { createTestStore, flushPromises, notFound, textsOf } from "#renderer/test/session-store.ts"

// A failure names its seed, and `play` with that seed alone repeats the same run, because the
// choices come from the seeded generator. An additional call of `random` shifts the choices after
// it.
test("after any order of events, responses and failures, the page has the server's data", async () => {
  for (let seed = 1; seed <= 300; seed++) await play(seed)
})

/**
 * Makes 150 random moves and checks after each that no message is doubled and no text has a hole.
 * Then it lets everything arrive and compares the store with the model.
 */
async function play(seed: number) {
  const random = randomNumbers(seed)
  const server = createModel()
  /** Each request has two steps: the server reads its data, and later the response arrives. */
  const steps: (() => void)[] = []
  let mayFail = true
  const request = <Answer>(read: () => Answer) =>
    new Promise<Answer>((resolve, reject) => {
      steps.push(() => {
        // The copy fixes the data at the moment of reading, as the model changes its parts in
        // place. The async function turns a thrown "not found" into a rejection, and the empty
        // `catch` keeps that from being reported as unhandled before the response step runs.
        const outcome = (async () => structuredClone(read()))()
        outcome.catch(() => {})
        const fails = mayFail && random(12) === 0
        steps.push(() => (fails ? reject(new Error("broken")) : outcome.then(resolve, reject)))
      })
    })
  const store = createTestStore({
    messages: (_, __, before) => request(() => server.page(before)),
    message: (_, id) => request(() => server.message(id))
  })
  let hasFailed = false
  const start = (load: Promise<unknown>) => void load.catch(() => (hasFailed = true))
  // Events missed while disconnected are not sent later, so a reconnection has to reload.
  const reconnect = () => {
    server.connect()
    store.reloadStale().forEach(start)
  }
  // Taking a random step lets responses overtake each other. With no steps, `random(0)` is 0 and
  // nothing happens.
  const step = () => steps.splice(random(steps.length), 1)[0]?.()
  // Up to three events at once, but in the order in which they were published.
  const deliver = () => server.events.splice(0, 1 + random(3)).forEach((next) => store.apply(next))

  function send() {
    // The model's clock starts at 100, so the sender's time can lie before or after the server's.
    const message = userMessage(server.nextID("m"), random(200))
    const part = textPart(server.nextID("p"), message.id, "问")
    store.optimistic.add({ sessionID: "s", message, parts: [part] })
    const refuse = () => store.optimistic.remove({ sessionID: "s", messageID: message.id })
    steps.push(random(4) === 0 ? refuse : () => server.prompt(message.id, part.id))
  }

  // A prompt that was added and removed during missed events looks like a late one, so only its sender can remove it.
  function revert() {
    for (const messageID of server.revert(1 + random(3))) store.optimistic.remove({ sessionID: "s", messageID })
  }

  // 17 of the 24 entries are work, deliveries and steps, so most moves make progress. The model's
  // functions can be passed on their own because they don't use `this`.
  const moves = [
    ...Array(6).fill(server.work),
    ...Array(6).fill(deliver),
    ...Array(5).fill(step),
    send,
    server.endAnswer,
    () => random(4) === 0 && revert(),
    () => random(3) === 0 && server.disconnect(),
    () => server.isConnected() || reconnect(),
    () => start(store.sync("s", { force: random(2) === 0 })),
    () => store.history.more("s") && start(store.history.loadMore("s"))
  ]
  // The events of these prompts are queued too and can reach the store after a page that already
  // contains them.
  for (let turn = random(6); turn > 0; turn--) server.prompt(server.nextID("m"), server.nextID("p"))
  store.pin("s")
  start(store.sync("s"))
  for (let move = 0; move < 150; move++) {
    moves[random(moves.length)]()
    await flushPromises()
    const ids = store.data.message["s"]?.map(({ id }) => id) ?? []
    expect(new Set(ids).size, `seed ${seed}: a message twice`).toBe(ids.length)
    for (const text of textsOf(store) ?? []) {
      expect(text === "问" || counting.startsWith(text), `seed ${seed}: a hole in "${text}"`).toBe(true)
    }
  }

  mayFail = false
  if (!server.isConnected()) reconnect()
  async function finish() {
    await flushPromises()
    // A read step adds its response step, and applied events can start reloads, so this repeats
    // until both queues are empty.
    while (steps.length > 0 || server.events.length > 0) {
      if (random(2) === 0) step()
      else deliver()
      await flushPromises()
    }
  }
  await finish()
  // Only a failed load must be repeated by its caller.
  if (hasFailed) start(store.sync("s"))
  server.endAnswer()
  await finish()
  while (store.history.more("s")) {
    start(store.history.loadMore("s"))
    await finish()
  }
  const shown = store.data.message["s"]?.map(({ id }, index) => [id, textsOf(store)?.[index]])
  expect(shown, `seed ${seed}`).toEqual(server.all())
}

/** Every answer is a prefix of this text. */
const counting = Array.from({ length: 200 }, (_, number) => `${number}，`).join("")

function createModel() {
  const messages: { info: Message; parts: TextPart[] }[] = []
  const events: ServerEvent[] = []
  // One clock supplies ids and times, so ids are unique and `messages` stays sorted by time.
  let [clock, isConnected] = [100, true]
  let open: TextPart | undefined
  // Without the copy, a queued event would show text that was added to the open part after it was
  // published.
  const publish = (next: ServerEvent) => isConnected && events.push(structuredClone(next))
  const nextID = (prefix: string) => `${prefix}${clock++}`

  function add(info: Message, part: TextPart) {
    messages.push({ info, parts: [part] })
    publish(event("message.updated", { sessionID: "s", info }))
    publish(event("message.part.updated", { sessionID: "s", part }))
  }

  function prompt(messageID: string, partID: string) {
    endAnswer()
    add(userMessage(messageID, clock++), textPart(partID, messageID, "问"))
  }

  // The first call after a prompt opens an empty answer, and later ones add three characters. For
  // "0，1" the offset is 3 and the delta "，2，". As the numbers differ, a lost or doubled delta
  // breaks the prefix.
  function work() {
    const parent = messages.findLast(({ info }) => info.role === "user")
    if (!parent) return
    if (!open) {
      const info = answer(nextID("m"), clock++, parent.info.id)
      open = textPart(nextID("p"), info.id, "")
      return add(info, open)
    }
    const offset = open.text.length
    const { id: partID, messageID } = open
    const delta = counting.slice(offset, offset + 3)
    Object.assign(open, { text: open.text + delta })
    publish(event("message.part.delta", { sessionID: "s", messageID, partID, field: "text", offset, delta }))
  }

  function endAnswer() {
    if (!open) return
    const part = Object.assign(open, { time: { start: 1, end: 2 } })
    publish(event("message.part.updated", { sessionID: "s", part }))
    open = undefined
  }

  function revert(count: number) {
    endAnswer()
    // Removes from the end, so no answer is left without its prompt.
    const ids = messages.splice(-count).map(({ info }) => info.id)
    for (const messageID of ids) publish(event("message.removed", { sessionID: "s", messageID }))
    return ids
  }

  // Pages have four messages whatever limit was asked for, so even short conversations need
  // several. The cursor is a time, not an index, and still fits after messages are removed. With
  // five messages, the first page has the last four and the second only the first one.
  function page(before = "Infinity") {
    const older = messages.filter(({ info }) => info.time.created < Number(before))
    const items = older.slice(-4)
    return { items, cursor: older.length > 4 ? String(items[0]?.info.time.created) : undefined }
  }

  function message(id: string) {
    const found = messages.find(({ info }) => info.id === id)
    if (!found) throw notFound()
    return found
  }

  return {
    events,
    nextID,
    prompt,
    work,
    endAnswer,
    revert,
    page,
    message,
    all: () => messages.map(({ info, parts }) => [info.id, parts[0]?.text]),
    isConnected: () => isConnected,
    connect: () => (isConnected = true),
    disconnect() {
      isConnected = false
      // Events that were published but not yet delivered are lost with the connection.
      events.length = 0
    }
  }
}

/**
 * The state stays between 1 and 2147483646, so results range from 0 to `below - 1`. A seed of 0
 * would yield only zeros. Seed 1 gives the state 382258049, about 0.178 of the modulus, and
 * `random(6)` returns 1.
 */
function randomNumbers(seed: number) {
  let state = seed * 7919
  return (below: number) => {
    state = (state * 48_271) % 2_147_483_647
    return Math.floor((state / 2_147_483_647) * below)
  }
}
