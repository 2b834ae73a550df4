import { expect, test } from "vitest"
import { isMeaningless } from "#common/document/pdf/meaning.ts"

test.for<[name: string, text: string]>([
  ["TeX's signs in place of letters", "⊙⋄≈⋄ ×∗÷• ⋄∘−− −−⊗⋄ ⊘±∓⊕ ±•∓⋄ •⊖±⊗ ⊗⊖−⊘ ⊙•⋄±"],
  ["the bytes of Chinese", "±¾ÎÄÑÐ¾¿ÁË³ÇÊÐ¹«Ô°ºÍÂÌµØ¶ÔÖÜÎ§ÎÂ¶ÈµÄÓ°Ïì"],
  ["letters of scripts that nobody mixes", "ଋҨǥƹ̽ୡȥဎഁ ୡࣧ Ҩဌʾဎಱ̽ೌ¢܆ȥ¢৞¢ਮΝ੧੅ͱʸ¢͢ ฏʤҨ̿"]
])("%s can't be read", ([, text]) => {
  expect(isMeaningless(text, false)).toBe(true)
})

/** Pages that have few words, or none that a list of words would contain. */
test.for<[name: string, text: string]>([
  ["a table of numbers", "0.52 −0.17 1,204 (3.1)\n0.48 −0.22 1,198 (2.9)\n37 12.8 −3.5 ± 0.2 < .001"],
  ["formulas", "∑_{i=1}^n α_i β_i = ∫_0^∞ f(x) dx − 1/2 σ^2 ≤ ∏_j (1 + λ_j) ∈ ℝ ⇒ ∂u/∂t = κ∇^2u"],
  ["a proof in signs", "∀x∃y (x ∈ A ∧ y ∉ B) ⇒ (A ∪ B) ⊆ C ⇔ ¬(x ≠ y) ∨ x ≥ y"],
  ["program code", 'for (let i = 0; i < n; i++) { a[i] += b[i] * 2; }\nif (x !== null && y) return { ...x, "k": [] }'],
  ["a gene", "ATGGCCATTGTAATGGGCCGCTGAAAGGGTGCCCGATAG\nACGTTTGACCATGGCTAACCGGT"],
  ["Chinese", "绿地的降温效应：周岚，何一舟，《城市气候》"],
  ["Japanese", "都市公園の冷却効果について、カタカナとひらがなで書く"],
  ["Korean", "도시 공원의 냉각 효과에 관한 연구"],
  ["Arabic", "تأثير الأشجار على حرارة المدن في عام ٢٠١٩"],
  ["Thai", "ผลของต้นไม้ต่ออุณหภูมิของเมืองในฤดูร้อน"],
  ["Hindi beside Tamil", "शहरों के तापमान पर पेड़ों का प्रभाव — மரங்களின் விளைவு"],
  ["Amharic", "የከተማ ዛፎች በአየር ሙቀት ላይ ያላቸው ተጽዕኖ ጥናት"],
  ["Yi, whose letters fill many blocks", "ꆈꌠꁱꂷ ꊿꂷꃅꄿ ꐥꌐ ꄷꀋꁨꃅꄿꐨꐥ ꌅꅍꀂꏽꐯꒈꃅꐥ"],
  ["Vietnamese", "CỘNG HÒA XÃ HỘI CHỦ NGHĨA VIỆT NAM Độc lập – Tự do – Hạnh phúc"],
  ["Icelandic", "ÞÓRÐUR Á ÍSLANDI, Þórður Þorsteinsson og Æsa Örnólfsdóttir"],
  ["references", "Ångström, Å., Øster, Ö. & Żółć, Ł. (2009). «Été à Évry». Č. Čas. 12(3), 5–9."],
  ["phonetic script", "/ˈfəʊnɪks/ [ʈʂʰʊŋ˥˩] /ðə kæt ɪz ɒn ðə mæt/ ŋ̊ ɬ ɮ ʘ ǃ ǂ"],
  ["a title page of three words", "Cooling by Trees"],
  ["boxes to tick", "□ □ □ □ □ ☑ □ □ □ □ □ □ □ □ ☑ □ □ □ □ □ □ □"]
])("%s can be read", ([, text]) => {
  expect(isMeaningless(text, false)).toBe(false)
})
