const texts = {
  "prompt.loading": "Loading what you had typed…",
  "session.child.promptDisabled": "This is a sub-assistant’s conversation. It takes no messages.",
  "session.child.backToParent": "Back to main conversation"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
