/**
 * Holds the English texts of the provider settings and is the source of their keys: the Chinese
 * files are checked against its type, and the declaration at the end adds the keys to the shared
 * Texts interface. Some keys are put together at run time, such as the source ones from a
 * provider's source, so a search for the whole key may not find its use.
 */
const texts = {
  "settings.providers.section.connected": "Connected",
  "settings.providers.connected.empty": "No provider is connected yet",
  "settings.providers.restarts":
    "A change stops answers that are under way and closes open terminals, unless only names change.",
  "settings.providers.models.one": "{{count}} model",
  "settings.providers.models.other": "{{count}} models",
  "settings.providers.source.account": "Comes with your account",
  "settings.providers.source.custom": "Custom",
  "settings.providers.source.api": "Saved key or sign-in",
  "settings.providers.source.env": "From an environment variable",
  "settings.providers.source.config": "From a configuration file",
  "settings.providers.source.builtIn": "Built in",
  "settings.providers.connect": "Connect",
  "settings.providers.reconnect": "Reconnect",
  "settings.providers.disconnect": "Disconnect",
  "settings.providers.disconnect.title": "Disconnect this provider?",
  "settings.providers.disconnect.description": "Its saved key or sign-in is deleted. Your conversations stay.",
  "settings.providers.remove": "Remove",
  "settings.providers.remove.title": "Remove this provider?",
  "settings.providers.remove.description": "Its address, key and list of models are deleted. Your conversations stay.",
  "settings.providers.toast.disconnected": "{{provider}} is disconnected",
  "settings.providers.toast.remains":
    "What was saved is deleted, but an environment variable or a configuration file still connects {{provider}}."
} as const
export default texts

/**
 * This merges the keys into Texts for the type checker alone and does nothing at run time.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
