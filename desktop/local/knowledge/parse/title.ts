// Chooses a work's title from the metadata. Programs fill in file names, the titles of templates and their own names, so
// only a title that is printed on the first pages counts. It has to be the same in every letter: many a report has the
// metadata of the last year's.

import { escapePattern } from "#common/text/escape-pattern.ts"
import { lettersOf } from "#desktop/local/knowledge/parse/letters.ts"

/** A longer one is a whole paragraph. */
const MAX_LENGTH = 500

export function findTitle(candidates: readonly string[], opening: string) {
  // The title may stand in a table or behind a colon: "论文题目：…".
  const lines = opening
    .split(/[\n\t:：]/)
    .map(lettersOf)
    .join("\n")
  const found = candidates
    .filter(({ length }) => length <= MAX_LENGTH)
    .map(cleanTitle)
    .find((title) => isTitle(title) && isPrinted(lettersOf(title), lines))
  return found && separateLines(found, opening)
}

/** LaTeX drops the line break of a title, which leaves "Cooling byUrban Trees". */
function separateLines(title: string, opening: string) {
  const printed = opening.toLowerCase()
  return title.replace(/\S+/g, (word) => {
    if (word.includes("TeX") || printed.includes(word.toLowerCase())) return word
    const places = Array.from(word.matchAll(/(?<=[\p{Ll},:;])(?=\p{sc=Latin})/gu), ({ index }) => index)
    const lineEnd = places.find((place) => isBrokenAt(word, place, opening))
    return lineEnd === undefined ? word : `${word.slice(0, lineEnd)} ${word.slice(lineEnd)}`
  })
}

/** Within a line, a blank can be a wide gap between two letters, so only a capital begins the next word there. */
function isBrokenAt(word: string, place: number, opening: string) {
  const [before, behind] = [word.slice(0, place), word.slice(place)].map(escapePattern)
  const blank = /^\p{Lu}/u.test(word.slice(place)) ? "\\s+" : " *\\n\\s*"
  return new RegExp(`(?<!\\p{L})${before}${blank}${behind}(?!\\p{L})`, "iu").test(opening)
}

/** Letters of a title that could also be a part of a sentence. Chinese characters count thrice. */
const MAX_SHORT = 24

/** Whether the title is there, perhaps over several lines. A short one has to begin its line. */
function isPrinted(title: string, lines: string) {
  const isShort = title.replace(/\p{sc=Han}/gu, "...").length <= MAX_SHORT
  return new RegExp((isShort ? "^" : "") + [...title].join("\n*"), "mu").test(lines)
}

/** The DOI, or the stamp of arXiv with its subject and date, at the beginning of a title. */
export const IDENTIFIER =
  /^(arXiv:\S+( \[[^\]]+\])?( \d{1,2} \p{L}{3} \d{4})?|(doi: ?|https?:\/\/(dx\.)?doi\.org\/)?10\.\d{4,9}\/\S+) ?/iu
/** Some publishers leave the tags of their own format in the title. */
const TAG = /<\/?([a-z]+)(?: \w+="[^"]*")*>/gi

/** The name of a printed file, which is often the title: "Microsoft Word - Cooling_by_trees (2).docx". */
const FILE_NAME = /^(?:Microsoft \w+ - )?(.+?)\.(?:docx?|pdf|tex|dvi|indd|wps|rtf|pptx?|xlsx?)$/i
const VERSION = /([\s_-]*([(（]\d+[)）]|副本|[初终定]稿\d*|修改稿?\d*|final|v\d[\d.]*))+$/i

function cleanTitle(title: string) {
  const text = title
    .replace(IDENTIFIER, "")
    .replace(TAG, (tag, name) => (title.includes(`</${name}>`) ? "" : tag))
    .trim()
  const name = FILE_NAME.exec(text)?.[1]
  if (name === undefined) return text.replace(/^Microsoft \w+ - /i, "")
  const words = name.replace(VERSION, "").replaceAll("_", " ")
  // A hyphen joins the words of a file's name, such as "thesis-main".
  return /\s|\p{sc=Han}/u.test(words) ? words : ""
}

/**
 * The address of a web page, and what stands above the title, which office programs suggest as the title: the kind of a thesis or paper, fields for the
 * library, or the issue of a journal.
 */
const NO_TITLE = [
  /^(?:https?:\/\/|www\.)\S+$|^[\w-]+(?:\.[\w-]+)+\/\S*$/i,
  /^(\p{sc=Han}+(大学|学院))?(申请|全日制|在职|成人|继续教育|高等教育|自学考试|普通|本科|专科|学士|硕士|博士|研究生|学生|专业|学术|同等学力|毕业|学位|课程|学年|设计|论文|开题|报告|[届级与和或及生\d\s()（）、])*$/u,
  /^(中图|分类号|学校代码|单位代码|密级|编号|学号|UDC|ISSN|第\s*\d+\s*[卷期]|Vol(ume\b|\.)|幻灯片|Slide \d)/i,
  /^(封面|正文|目录|前言|引言|绪论|摘要|标题|题目|论文题目)$/,
  /^((full|length|original|research|review|technical|working|short|regular|invited) )*(articles?|papers?|reports?|reviews?|research|thesis|dissertation|communication|contribution)$/i
]

/** Titles have at least two words. A single one is mostly a publisher's internal number or name. */
const isTitle = (text: string) =>
  !NO_TITLE.some((pattern) => pattern.test(text)) &&
  (/[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Thai}]{2}/u.test(text) ||
    text.split(/[\s:,;()/–—-]+/).filter((word) => /\p{L}{2}/u.test(word)).length > 1)
