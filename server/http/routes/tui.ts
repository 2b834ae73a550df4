// Routes with which other programs control the terminal interface of an open folder. The interface receives the
// requests on the event stream.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiError, HttpApiGroup, OpenApi } from "effect/http-api"
import { prefixes } from "#common/identifier.ts"
import { Event, type EventData, type EventDefinition } from "#common/records/event.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import { Toast } from "#common/records/tui.ts"
import { Session } from "#server/history/session/session.ts"
import { BadRequest, badRequest, notFound } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation, ServerStopping } from "#server/http/route.ts"
import { makeTuiControl } from "#server/http/tui-control.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"

/**
 * Turns HTTP requests into events for the terminal interface, and lets a program exchange
 * questions and answers with it. The endpoints that steer the interface end in `publishEvent`,
 * directly or through `execute`, and answer `true` without waiting for an effect on the screen.
 * The three control endpoints publish no event themselves: they share one control object per
 * instance, on which `controlRequest` asks, `controlNext` fetches and `controlResponse` answers.
 * The two of them that may wait are cut off when the server stops.
 */
const { PromptAppend, CommandExecute, ToastShow, SessionSelect } = Event
const query = WorkspaceRoutingQuery
const text = Schema.String
/**
 * Shared by the endpoints that answer with a boolean. For those that publish, `true` means that
 * the event was handed over, not that an interface was attached or acted on it.
 */
const schemas = { query, success: Schema.Boolean }

/**
 * `controlRequest` and `controlNext` do not spread `schemas`, because they answer with a JSON
 * record instead of a boolean. `selectSession` declares two errors: status 400 without a body for
 * an id of the wrong form, and the not-found error for a failed lookup.
 */
export const TuiGroup = HttpApiGroup.make("tui")
  .add(
    HttpApiEndpoint.post("appendPrompt", "/tui/append-prompt", {
      ...schemas,
      payload: PromptAppend.data
    }).annotateMerge(operation("tui.appendPrompt", "Append TUI prompt", "Append prompt to the TUI.")),
    HttpApiEndpoint.post("openHelp", "/tui/open-help", schemas).annotateMerge(
      operation(
        "tui.openHelp",
        "Open help dialog",
        "Open the help dialog in the TUI to display user assistance information."
      )
    ),
    HttpApiEndpoint.post("openSessions", "/tui/open-sessions", schemas).annotateMerge(
      operation("tui.openSessions", "Open sessions dialog", "Open the session dialog.")
    ),
    HttpApiEndpoint.post("openThemes", "/tui/open-themes", schemas).annotateMerge(
      operation("tui.openThemes", "Open themes dialog", "Open the theme dialog.")
    ),
    HttpApiEndpoint.post("openModels", "/tui/open-models", schemas).annotateMerge(
      operation("tui.openModels", "Open models dialog", "Open the model dialog.")
    ),
    HttpApiEndpoint.post("submitPrompt", "/tui/submit-prompt", schemas).annotateMerge(
      operation("tui.submitPrompt", "Submit TUI prompt", "Submit the prompt.")
    ),
    HttpApiEndpoint.post("clearPrompt", "/tui/clear-prompt", schemas).annotateMerge(
      operation("tui.clearPrompt", "Clear TUI prompt", "Clear the prompt.")
    ),
    HttpApiEndpoint.post("executeCommand", "/tui/execute-command", {
      ...schemas,
      payload: Schema.Struct({ command: text })
    }).annotateMerge(operation("tui.executeCommand", "Execute TUI command", "Execute a TUI command.")),
    HttpApiEndpoint.post("showToast", "/tui/show-toast", { ...schemas, payload: Toast }).annotateMerge(
      operation("tui.showToast", "Show TUI toast", "Show a toast notification in the TUI.")
    ),
    HttpApiEndpoint.post("publish", "/tui/publish", {
      ...schemas,
      payload: Schema.Struct({ type: text, properties: JsonRecord }),
      error: badRequest
    }).annotateMerge(operation("tui.publish", "Publish TUI event", "Publish a TUI event.")),
    HttpApiEndpoint.post("selectSession", "/tui/select-session", {
      ...schemas,
      payload: Schema.Struct({ sessionID: text }),
      error: [HttpApiError.BadRequestNoContent, notFound]
    }).annotateMerge(
      operation("tui.selectSession", "Select session", "Navigate the TUI to display the specified session.")
    ),
    HttpApiEndpoint.post("controlRequest", "/tui/control/request", {
      query,
      payload: JsonRecord,
      success: JsonRecord
    }).annotateMerge(
      operation(
        "tui.control.request",
        "Ask the TUI",
        "Put a request into the TUI request queue and wait for the response to it."
      )
    ),
    HttpApiEndpoint.get("controlNext", "/tui/control/next", { query, success: JsonRecord }).annotateMerge(
      operation(
        "tui.control.next",
        "Get next TUI request",
        "Retrieve the next TUI request from the queue for processing."
      )
    ),
    HttpApiEndpoint.post("controlResponse", "/tui/control/response", { ...schemas, payload: JsonRecord }).annotateMerge(
      operation(
        "tui.control.response",
        "Submit TUI response",
        "Submit a response to the TUI request queue to complete a pending request."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "tui", description: "Control of an attached terminal interface." }))

/** Commands with another name in requests. All others are passed on unchanged. */
const commands: Readonly<Record<string, string>> = {
  session_new: "session.new",
  session_share: "session.share",
  session_interrupt: "session.interrupt",
  session_compact: "session.compact",
  messages_page_up: "session.page.up",
  messages_page_down: "session.page.down",
  messages_line_up: "session.line.up",
  messages_line_down: "session.line.down",
  messages_half_page_up: "session.half.page.up",
  messages_half_page_down: "session.half.page.down",
  messages_first: "session.first",
  messages_last: "session.last",
  agent_cycle: "agent.cycle"
}

/**
 * The handlers are built by an effect rather than a plain function, since the control has to be
 * set up once before they can share it.
 */
export const TuiHandlers = HttpApiBuilder.group(
  api.add(TuiGroup),
  "tui",
  Effect.fnUntraced(function* (handlers) {
    // `control` is itself an effect. Each control handler runs it again to get the object of its
    // own request's instance, so a question asked in one folder is not handed to the interface of
    // another.
    const control = yield* perInstance(makeTuiControl)
    return handlers.handleAll({
      appendPrompt: Effect.fn("TuiHttpApi.appendPrompt")(({ payload }) => publishEvent(PromptAppend, payload)),
      openHelp: Effect.fn("TuiHttpApi.openHelp")(() => execute("help.show")),
      openSessions: Effect.fn("TuiHttpApi.openSessions")(() => execute("session.list")),
      // The command is that of `openSessions`: this is what attached interfaces expect for themes too.
      openThemes: Effect.fn("TuiHttpApi.openThemes")(() => execute("session.list")),
      openModels: Effect.fn("TuiHttpApi.openModels")(() => execute("model.list")),
      submitPrompt: Effect.fn("TuiHttpApi.submitPrompt")(() => execute("prompt.submit")),
      clearPrompt: Effect.fn("TuiHttpApi.clearPrompt")(() => execute("prompt.clear")),
      executeCommand: Effect.fn("TuiHttpApi.executeCommand")(({ payload: { command } }) =>
        execute(Object.hasOwn(commands, command) ? commands[command]! : command)
      ),
      showToast: Effect.fn("TuiHttpApi.showToast")(({ payload }) => publishEvent(ToastShow, payload)),
      publish: Effect.fn("TuiHttpApi.publish")(function* ({ payload: { type, properties } }) {
        // The only events that can be published by name. Adding one here is enough, because its
        // `data` schema also does the checking below.
        const events = [PromptAppend, CommandExecute, ToastShow, SessionSelect]
        const definition: EventDefinition | undefined = events.find((event) => event.type === type)
        // An unlisted type publishes nothing, and the answer is still `true`.
        if (definition === undefined) return true
        // The endpoint has checked `properties` only as a JSON record. Decoding with the schema of
        // the chosen event makes sure that subscribers get data of the declared shape; a mismatch
        // becomes a BadRequest with the decoder's message, and nothing is published. The cast is
        // needed because `definition` can be any of several events, whose data types differ.
        return yield* Schema.decodeUnknownEffect(definition.data as Schema.Codec<unknown>)(properties).pipe(
          Effect.mapError(({ message }) => new BadRequest({ message, kind: "Payload" })),
          Effect.flatMap((data) => publishEvent(definition, data))
        )
      }),
      selectSession: Effect.fn("TuiHttpApi.selectSession")(function* ({ payload }) {
        // Checks the form of the id before the lookup, so that a malformed id gives status 400
        // rather than not found.
        if (!payload.sessionID.startsWith(prefixes.session)) return yield* new HttpApiError.BadRequest({})
        // The session itself is not used. The lookup is made so that its failure ends the request
        // before the interface is told to show a session that does not exist.
        yield* Session.use((sessions) => sessions.get(payload.sessionID))
        return yield* publishEvent(SessionSelect, payload)
      }),
      controlRequest: Effect.fn("TuiHttpApi.controlRequest")(function* ({ payload }) {
        // The inner `yield*` fetches the control of this instance, the outer one waits for the
        // answer to the question. That can take as long as the interface likes, hence
        // `untilStopping`.
        return yield* untilStopping((yield* control).ask(payload))
      }),
      controlNext: Effect.fn("TuiHttpApi.controlNext")(function* () {
        // `next` is an effect, not a method: running it takes the next question, and with none in
        // the queue the request stays open.
        return yield* untilStopping((yield* control).next)
      }),
      controlResponse: Effect.fn("TuiHttpApi.controlResponse")(function* ({ payload }) {
        // Not wrapped in `untilStopping`, unlike the other two: this call delivers an answer
        // instead of waiting for one. Its result is the boolean that the client receives.
        return yield* (yield* control).respond(payload)
      })
    })
  })
)

/**
 * Replaces the result of publishing with the `true` that the endpoints promise. The type parameter
 * ties `data` to the event's own definition, so a payload of another event does not compile.
 */
const publishEvent = <Definition extends EventDefinition>(definition: Definition, data: EventData<Definition>) =>
  Effect.as(
    EventV2Bridge.use((events) => events.publish(definition, data)),
    true
  )

/**
 * Expects the name that the interface knows. `executeCommand` translates first: "messages_first"
 * arrives here as "session.first", while "prompt.clear" is no key of `commands` and arrives as it
 * is. The lookup uses `Object.hasOwn`, so a command called "constructor" does not pick up an
 * inherited property.
 */
const execute = (command: string) => publishEvent(CommandExecute, { command })

/**
 * Races the answer against the server's stop signal. `raceFirst` takes whichever ends first,
 * whether it succeeds or fails, and interrupts the other. If the server stops first, the request
 * is interrupted; without this, a question that nobody answers would keep its request open during
 * the shutdown.
 */
const untilStopping = <A, E, R>(answer: Effect.Effect<A, E, R>) =>
  ServerStopping.use((stopping) => Effect.raceFirst(answer, Effect.andThen(stopping.await, Effect.interrupt)))
