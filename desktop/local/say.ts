import texts from "#common/native/zh.ts"

type Spoken<Key = keyof typeof texts> = Key extends `desktop.local.${infer Name}` ? Name : never

/** Chinese, as a cloud's words and for the agent. The main process says it to the user in the language of the pages. */
export const say = (name: Spoken, values: Record<string, string | number> = {}) =>
  texts[`desktop.local.${name}`].replace(/{{(\w+)}}/g, (_, value: string) => String(values[value]))
