// OpenAI Responses. An answer is a list of items. The text of each is sent three times: in pieces, whole, and within
// its item.

import type { Counts, Form } from "#test/stand-in/form/form.ts"

/**
 * Builds an answer as a numbered sequence of events about numbered items. `write` opens an item or
 * extends the open one and collects its text, and `close` repeats that text in the closing events.
 * The closures share the event counter, the position of the current item and the open item, so
 * events have to be created in the order in which they are sent.
 */
const message = { type: "message", role: "assistant" }
/**
 * What differs between the kinds of text: the names of their events, the list that holds them, and
 * the item around them. The keys are also the types of the parts.
 */
const writings = {
  output_text: { words: "output_text", part: "content_part", list: "content", item: message },
  refusal: { words: "refusal", part: "content_part", list: "content", item: message },
  summary_text: {
    words: "reasoning_summary_text",
    part: "reasoning_summary_part",
    list: "summary",
    item: { type: "reasoning" }
  }
}

export const responses: Form = {
  path: /\/(responses|agent)$/,
  answer({ model }, usage) {
    const id = `resp_${crypto.randomUUID()}`
    // Counts events as they are created. The two in `begin` take 0 and 1 as soon as the answer is
    // set up, so the first reply starts at 2.
    let number = 0
    let place = -1
    let open: { type: keyof typeof writings; text: string; signature?: string | undefined } | undefined

    const event = (type: string, members: object) => ({
      type: `response.${type}`,
      sequence_number: number++,
      ...members
    })
    // The members in `rest` come last, so that the final event can replace the empty defaults.
    const whole = (type: string, status: string, rest?: object) => {
      const nothing = { output: [], error: null, incomplete_details: null, usage: null, service_tier: "default" }
      return event(type, { response: { id, object: "response", created_at: 1, status, model, ...nothing, ...rest } })
    }
    const itemID = () => `item_${place}`
    const item = (when: "added" | "done", members: object) =>
      event(`output_item.${when}`, { output_index: place, item: { id: itemID(), ...members } })
    const partOf = (type: string, text: string) => ({ type, [type === "refusal" ? "refusal" : "text"]: text })
    const inside = (list: string) => ({ item_id: itemID(), output_index: place, [`${list}_index`]: 0 })

    // Ends the open item, if there is one. It leaves `place` alone because the closing events must
    // name the same item as the opening ones; whoever opens the next item moves it on.
    const close = () => {
      if (open === undefined) return []
      const { type, text, signature: encrypted_content } = open
      const { words, part, list, item: members } = writings[type]
      open = undefined
      return [
        event(`${words}.done`, { ...inside(list), [type === "refusal" ? "refusal" : "text"]: text }),
        event(`${part}.done`, { ...inside(list), part: partOf(type, text) }),
        item("done", { ...members, status: "completed", [list]: [partOf(type, text)], encrypted_content })
      ]
    }
    // "On" and "ly" in a row become two deltas of one item, whose closing events contain "Only". A
    // refusal after them closes that item and opens a new message at the next position.
    const write = (type: keyof typeof writings, text: string) => {
      const { words, part, list, item: members } = writings[type]
      const events: unknown[] = []
      if (open?.type !== type) {
        events.push(...close())
        place++
        open = { type, text: "" }
        events.push(
          item("added", { ...members, status: "in_progress", [list]: [] }),
          event(`${part}.added`, { ...inside(list), part: partOf(type, "") })
        )
      }
      open.text += text
      return [...events, event(`${words}.delta`, { ...inside(list), delta: text })]
    }

    return {
      begin: [whole("created", "in_progress"), whole("in_progress", "in_progress")],
      text: (text) => write("output_text", text),
      refusal: (text) => write("refusal", text),
      thinking(text, signature) {
        const events = write("summary_text", text)
        // `write` always leaves an item open. The signature is kept there until `close` sends it
        // as the encrypted content, and a later thought in the same item replaces it.
        open!.signature = signature
        return events
      },
      call({ name, id: call_id, pieces }) {
        // Has to come before `place` moves on, and before the new events are created, so that the
        // old item ends under its own position with the lower sequence numbers.
        const before = close()
        place++
        const at = { item_id: itemID(), output_index: place }
        const call = { type: "function_call", call_id, name }
        const written = pieces.join("")
        return [
          ...before,
          item("added", { ...call, status: "in_progress", arguments: "" }),
          ...pieces.map((delta) => event("function_call_arguments.delta", { ...at, delta })),
          event("function_call_arguments.done", { ...at, arguments: written }),
          item("done", { ...call, status: "completed", arguments: written })
        ]
      },
      error: (message) => [{ type: "error", sequence_number: number++, code: "server_error", message, param: null }],
      // A scripted reason makes the answer incomplete, which changes the type of the last event as
      // well as its status.
      end(reason) {
        const rest = { usage: usage && counted(usage), incomplete_details: reason === undefined ? null : { reason } }
        const status = reason === undefined ? "completed" : "incomplete"
        return [...close(), whole(status, status, rest)]
      }
    }
  }
}

/**
 * Cached and thinking tokens are only details of the counts around them, so the total adds just
 * input and output: 100 and 10 give 110, whatever the details.
 */
const counted = ({ input = 0, cached = 0, output = 0, thinking = 0 }: Counts) => ({
  input_tokens: input,
  input_tokens_details: { cached_tokens: cached },
  output_tokens: output,
  output_tokens_details: { reasoning_tokens: thinking },
  total_tokens: input + output
})
