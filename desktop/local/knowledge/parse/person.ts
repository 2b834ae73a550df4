// Tells the names of people from other words of a title page.

import { foldLetters } from "#desktop/local/knowledge/parse/letters.ts"

/** Most Chinese have one of these surnames. It tells a name from other words of two characters. */
export const CHINESE_SURNAME =
  "[王李张刘陈杨黄赵吴周徐孙马朱胡郭何高林罗郑梁谢宋唐许韩冯邓曹彭曾肖田董袁潘于蒋蔡余杜叶程苏魏吕丁任沈姚卢姜崔钟谭陆汪范金石廖贾夏韦付方白邹孟熊秦邱江尹薛闫段雷侯龙史陶黎贺顾毛郝龚邵万钱严覃武戴莫孔向汤張劉陳楊黃趙吳孫馬鄭梁謝許韓馮鄧蕭葉蘇呂盧鐘譚陸範賈鄒閻龍陶賀顧龔萬錢嚴湯]"
const PARTICLE = "(?:(?:van|von|zu|de|der|den|di|da|dos|du|del|della|la|le|el|al|bin|ibn|ter|ten|y|e) )"
const PART = "\\p{Lu}[\\p{L}.'’-]*"
/** Two to four words with capitals, or an initial that touches the last name. */
export const LATIN_NAME = `(?:${PART}(?: ${PARTICLE}*${PART}){1,3}|(?:\\p{Lu}\\.-?)+\\p{Lu}\\p{L}+)(?!\\p{L}|,? (?:Inc|Ltd|LLC|Corp|Co|GmbH)\\b)`

/** The owners of licences. They are printed as affiliations. */
export const INSTITUTION =
  /(大学|学院|学校|中学|研究院|研究所|实验室|医院|公司|中心|图书馆|出版社|编辑部|杂志社|学报)$|\b(universit\p{L}*|college|school|department|dept|faculty|institut\p{L}*|laborator\p{L}+|hospital|press|journal)\b/iu

/** What stands beside an author in place of another one. */
export const NO_NEIGHBOUR =
  /\b(road|street|avenue|new york|hong kong|los angeles|san francisco|united|kingdom|states|china|germany|labs?|groups?|division|unit|area|research|cent(er|re)|team|professor|dr|lecturer|fellow|student|member|editor|version|revised)\b/iu

const PERSON = new RegExp(`^(?:${LATIN_NAME}|${CHINESE_SURNAME}\\s?\\p{sc=Han}(?:\\s?\\p{sc=Han})?)$`, "u")

/** Whether a text can be the name of a person, and is no place. */
export const isPerson = (text: string) => PERSON.test(text) && !INSTITUTION.test(text) && !NO_NEIGHBOUR.test(text)

export const isChinese = (name: string) => /^[\p{sc=Han}\s]+$/u.test(name)

export const wordsOf = (text: string) =>
  foldLetters(text)
    .replace(/[-‐'’]/g, "")
    .match(/\p{L}+/gu) ?? []
