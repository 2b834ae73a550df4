import texts from "#common/native/zh.ts"

type Spoken<Key = keyof typeof texts> = Key extends `desktop.local.${infer Name}` ? Name : never

/** Returns a message in Chinese, like those of a cloud. The main process translates it with `translateLocal`. */
export const say = (name: Spoken, values: Record<string, string | number> = {}) =>
  texts[`desktop.local.${name}`].replace(/{{(\w+)}}/g, (_, value: string) => String(values[value]))
