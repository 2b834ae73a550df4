import { expect, test } from "vitest"
import { readPdf } from "#common/document/pdf/pdf.ts"

const HEBREW = "אבגדהוזחטיךכלםמןנסעףפץצקרשת"
/** The forms that letters have within Arabic words. Many fonts declare these instead of the letters. */
const FORMS = "\ufe8d\ufe8e\ufe91\ufe92\ufe94\ufedf\ufee0\ufee3\ufee4"

const stream = (content: string, more = "") => `<<${more}/Length ${content.length}>>stream\n${content}\nendstream`

/** A font whose codes from "!" on stand for these characters. */
function fontOf(name: string, characters: string, mapNumber: number) {
  const hex = (code: number) => code.toString(16).padStart(4, "0")
  const codes = Array.from(
    characters,
    (_, index) => `<${hex(0x21 + index).slice(2)}> <${hex(characters.charCodeAt(index))}>`
  )
  const map = `begincmap 1 begincodespacerange <00> <ff> endcodespacerange ${codes.length} beginbfchar ${codes.join(" ")} endbfchar endcmap`
  return [`/${name}<</Type/Font/Subtype/Type1/BaseFont/Courier/ToUnicode ${mapNumber} 0 R>>`, stream(map)] as const
}

/** Reads lines as they are printed, each from the left end. All characters are equally wide. */
async function read(lines: readonly string[], isDrawnFromRight: boolean) {
  const [hebrew, hebrewMap] = fontOf("H", HEBREW, 5)
  const [arabic, arabicMap] = fontOf("A", FORMS, 6)
  const codeIn = (characters: string, text: string) =>
    Array.from(text, (character) => String.fromCharCode(0x21 + characters.indexOf(character)))
  const shown = lines.flatMap((line, index) => {
    const runs = Array.from(
      line.matchAll(/[א-ת]+|[\ufe70-\ufeff]+|[^\sא-ת\ufe70-\ufeff]+(?: [^\sא-ת\ufe70-\ufeff]+)*/g),
      ({ 0: run, index: place }) => {
        const [font, codes] = /[א-ת]/.test(run)
          ? ["H", codeIn(HEBREW, run)]
          : /[\ufe70-\ufeff]/.test(run)
            ? ["A", codeIn(FORMS, run)]
            : ["F", [...run]]
        const string = codes.join("").replace(/[\\()]/g, "\\$&")
        return `/${font} 10 Tf 1 0 0 1 ${50 + 6 * place} ${700 - 14 * index} Tm (${string}) Tj`
      }
    )
    return isDrawnFromRight ? runs.reverse() : runs
  })
  const latin = "/F<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding/WinAnsiEncoding>>"
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Count 1/Kids[3 0 R]>>",
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R/Resources<</Font<<${latin}${hebrew}${arabic}>>>>>>`,
    stream(`BT ${shown.join(" ")} ET`),
    hebrewMap,
    arabicMap
  ]
  const body = objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`).join("")
  const { pages } = await readPdf(Buffer.from(`%PDF-1.4\n${body}trailer\n<</Root 1 0 R>>\n%%EOF\n`, "latin1"))
  return pages[0]
}

const backwards = (text: string) => [...text].reverse().join("")

test.for<[name: string, printed: string, read: string]>([
  ["a negative number", `${backwards("מעלות")} 5.2- ${backwards("עד")}`, "עד -5.2 מעלות"],
  ["a negative number behind its sign", `${backwards("מעלות")} -5.2 ${backwards("עד")}`, "עד -5.2 מעלות"],
  ["a range", `${backwards("שנה")} 2019-2021 ${backwards("בין")}`, "בין 2019-2021 שנה"],
  ["numbers in a row", `37 12.8 ${backwards("עכו")}`, "עכו 12.8 37"],
  ["words of another language", `${backwards("של")} Python 3.12 ${backwards("גרסה")}`, "גרסה Python 3.12 של"],
  ["a result in brackets", `37 ${backwards("מתוך")} (p < 0.05) ${backwards("פחות")}`, "פחות (p < 0.05) מתוך 37"],
  ["brackets that are declared as they are meant", `.)${backwards("ראו")}( ${backwards("כאן")}`, "כאן (ראו)."],
  ["a word whose letters are declared as forms", "\ufe94\ufee0\ufee4\ufedf\ufe8d", "الملة"],
  ["a telephone number beside Arabic letters", "1234-555-02 \ufe94\ufee0\ufee3", "ملة 02-555-1234"],
  ["a Hebrew word in an English sentence", `The town ${backwards("עכו")} has 37 parks.`, "The town עכו has 37 parks."]
])("%s, in whichever order its parts are drawn", async ([, printed, expected]) => {
  expect([await read([printed], false), await read([printed], true)]).toEqual([expected, expected])
})

test("the columns of a Hebrew table are read from the right", async () => {
  const row = (...cells: string[]) => cells.map((cell) => cell.padStart(12)).join("")
  const cities = ["חיפה", "עכו", "לוד"].map(backwards)
  const table = [row("37", "3.5-", cities[0]!), row("1,204", "12.8", cities[1]!), row("5", "7.0", cities[2]!)]
  expect(await read(table, false)).toBe("חיפה\t-3.5\t37\nעכו\t12.8\t1,204\nלוד\t7.0\t5")
})
