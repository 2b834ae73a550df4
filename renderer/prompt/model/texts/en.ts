const texts = {
  "dialog.model.select.title": "Choose a model",
  "dialog.model.search.placeholder": "Search models",
  "dialog.model.empty": "No matching models",
  "dialog.model.manage": "Manage models",
  "command.provider.connect": "Connect a provider",
  "model.tag.free": "Free",
  "model.tag.latest": "Latest",
  "model.tag.noTools": "Can’t use tools",
  "model.input.text": "text",
  "model.input.image": "images",
  "model.input.pdf": "PDF",
  "model.input.audio": "audio",
  "model.input.video": "video",
  "model.tooltip.inputs": "Reads {{inputs}}",
  "model.tooltip.reasoning": "Thinks before it answers",
  "model.tooltip.context": "Context of {{limit}} tokens"
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
