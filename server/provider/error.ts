// Why a model could not be found, created or called.

import { Schema } from "effect"

const text = Schema.String

export class ModelNotFoundError extends Schema.TaggedError<ModelNotFoundError>()("ProviderModelNotFoundError", {
  providerID: text,
  modelID: text,
  suggestions: Schema.optionalKey(Schema.Array(text)),
  cause: Schema.optionalKey(Schema.Defect())
}) {
  override get message() {
    const hint = this.suggestions?.length ? ` Did you mean: ${this.suggestions.join(", ")}?` : ""
    return `Model not found: ${this.providerID}/${this.modelID}.${hint}`
  }
}

export class InitError extends Schema.TaggedError<InitError>()("ProviderInitError", {
  providerID: text,
  cause: Schema.optionalKey(Schema.Defect())
}) {
  override get message() {
    const reason = this.cause instanceof Error ? `: ${this.cause.message}` : "."
    return `The provider "${this.providerID}" cannot be used${reason}`
  }
}

/** An error that the user can fix with the setting that the message names. `cause` is the provider's error response. */
export class SettingError extends Schema.TaggedError<SettingError>()("ProviderSettingError", {
  providerID: text,
  message: text,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export class NoProvidersError extends Schema.TaggedError<NoProvidersError>()("NoProvidersError", {}) {
  override get message() {
    return "No model is connected yet. Add a provider to the configuration."
  }
}

export class NoModelsError extends Schema.TaggedError<NoModelsError>()("NoModelsError", { providerID: text }) {
  override get message() {
    return `The provider "${this.providerID}" offers no model. Add one to the configuration.`
  }
}

/** The response headers did not arrive in time. */
export class HeaderTimeoutError extends Error {
  override readonly name = "HeaderTimeoutError"
  readonly ms: number

  constructor(ms: number) {
    super(`No response headers within ${ms} ms`)
    this.ms = ms
  }
}

/** A streamed answer sent nothing more for too long. */
export class ResponseStreamError extends Error {
  override readonly name = "ResponseStreamError"

  constructor() {
    super("SSE read timed out")
  }
}
