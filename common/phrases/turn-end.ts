// Why the server itself ends a turn. The reasons are stored in English, and the pages show them in the user's language.

export const turnEnds = {
  brokenOff: "The answer broke off, and the model wrote nothing when it was asked again.",
  callAsText:
    "The model wrote a tool call as text, like models that do not support tools. Nothing was done. Choose another model.",
  filtered: "The response was blocked by the provider's content filter",
  noSummary: "The model gave no summary of the conversation. Ask again, or choose another model.",
  onlyFailures:
    "The model's tool calls failed in twenty steps in a row. Tell it how to go on, or choose another model.",
  oneCallAsText:
    "The model wrote a tool call as text this time. Nothing was done. Let it try again, or choose another.",
  questionTooLong: "The question does not fit the model. Send less at once, or choose a model that can read more.",
  repeatedText: "The model wrote the same words again and again, so it was stopped.",
  sharedContext:
    "The program that runs this model writes several answers at once, and together they have filled its context.",
  tooLong:
    "The conversation became too long for the model three times, and it wrote nothing in between. Ask for less at once, or choose a model that can read more.",
  windowTooSmall:
    "The context of the model is too short for the assistant's instructions and your text. If it runs on your computer, set its context length to 16,384 tokens or more in the program that runs it. Otherwise choose another model.",
  withoutReason: "The model ended three answers in a row without saying why."
} as const

type TurnEnd = keyof typeof turnEnds

export const findTurnEnd = (message: string) =>
  (Object.keys(turnEnds) as TurnEnd[]).find((end) => turnEnds[end] === message)
