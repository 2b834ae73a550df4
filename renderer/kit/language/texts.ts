// Any folder can have `texts/en.ts`, `zh.ts` and `zht.ts` without registration. The types require all translations.

/** Every folder adds its English texts to this type. */
export interface Texts {}
export type TextKey = keyof Texts
/** Chinese has no singular forms. */
export type Translation<T> = Record<Exclude<keyof T, `${string}.one`>, string>

export type Locale = "zh" | "zht" | "en"
export type Dictionary = Readonly<Record<string, string>>

type Names<T> = T extends `${string}{{${infer Name}}}${infer Rest}` ? Name | Names<Rest> : never
type Params<Name extends string> = [Name] extends [never] ? [] : [Record<Name, string | number>]
type Stem<Key> = Key extends `${infer Stem}.other` ? Stem : never
/** For a missing text, `Key` is inferred as all of `Known`. Expects no parameters then, so that the error names the text. */
type UnlessMissing<Key, Known, Expected extends unknown[]> = [Known] extends [Key] ? [] : Expected

export interface Translator {
  t: <Key extends TextKey>(key: Key, ...params: UnlessMissing<Key, TextKey, Params<Names<Texts[Key]>>>) => string
  /** Chooses between the keys `….one` and `….other`, and fills in `count`. */
  plural: <Key extends Stem<TextKey>>(
    key: Key,
    count: number,
    ...params: UnlessMissing<Key, Stem<TextKey>, Params<Exclude<Names<Texts[`${Key}.other` & TextKey]>, "count">>>
  ) => string
}

const dictionaries = {
  zh: () => import("#renderer/kit/language/zh.ts"),
  zht: () => import("#renderer/kit/language/zht.ts"),
  en: () => import("#renderer/kit/language/en.ts")
}

/** Each language is complete, so a page loads only the one it shows. */
export const loadDictionary = async (locale: Locale): Promise<Dictionary> =>
  Object.assign({}, ...Object.values((await dictionaries[locale]()).default))

/** Pass signals to make the texts reactive. */
export function createTranslator(dictionary: () => Dictionary, tag: () => string): Translator {
  const t = (key: string, params?: Record<string, string | number>) =>
    fillIn(dictionary()[key] ?? key, (name) => String(params?.[name] ?? ""))
  const plural = (key: string, count: number, params?: object) => {
    const pluralKey = `${key}.${pluralCategory(tag(), count)}`
    return t(pluralKey in dictionary() ? pluralKey : `${key}.other`, { ...params, count })
  }
  return { t, plural }
}

/** The Chinese texts have spaces around placeholders, for Latin names. They are removed beside a Chinese name. */
const fillIn = (text: string, valueOf: (name: string) => string) =>
  text.replace(/( ?){{\s*(\w+)\s*}}( ?)/g, (slot, before: string, name: string, after: string, start: number) => {
    const value = valueOf(name)
    const joinsLeft = isHan(text[start - 1]) && isHan(value[0])
    const joinsRight = isHan(value.at(-1)) && isHan(text[start + slot.length])
    return `${joinsLeft ? "" : before}${value}${joinsRight ? "" : after}`
  })

/** Includes full-width punctuation, which has its own space. */
const isHan = (letter = "") => /[\p{Script=Han}、-】！-～]/u.test(letter)

const pluralRules = new Map<string, Intl.PluralRules>()

function pluralCategory(tag: string, count: number) {
  const rules = pluralRules.get(tag) ?? new Intl.PluralRules(tag)
  pluralRules.set(tag, rules)
  return rules.select(count)
}
