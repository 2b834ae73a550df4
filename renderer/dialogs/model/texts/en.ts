/**
 * Holds the English wording for the dialog that manages models, and adds its keys to the shared
 * `Texts` interface by declaration merging.
 */
const texts = {
  "dialog.model.manage.description": "Choose the models that the selector offers",
  "dialog.model.manage.provider.toggle": "Show or hide all models of {{provider}}",
  "dialog.model.manage.noMatch": "No model matches “{{search}}”",
  "dialog.model.manage.none": "No models yet. Connect a provider first."
} as const
export default texts

declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
