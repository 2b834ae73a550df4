import texts from "#common/native/zh.ts"

type Spoken<Key = keyof typeof texts> = Key extends `desktop.local.${infer Name}` ? Name : never

/** Chinese, as a cloud's words are. The main process has these texts in the user's language too, and replaces them. */
export const say = (name: Spoken, values: Record<string, string | number> = {}) =>
  texts[`desktop.local.${name}`].replace(/{{(\w+)}}/g, (_, value: string) => String(values[value]))
