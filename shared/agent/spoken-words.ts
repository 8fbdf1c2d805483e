/**
 * What single words of a message tell. The lists needn't be complete: what none of them knows is left to
 * the assistant's model.
 */
interface WordLists {
  /** Everyday words by which the language is recognised. */
  usual: string;
  /** Something is to be deleted. */
  deletes: string;
  /** Something is to be made. */
  makes?: string;
  /** Nothing is to be generated yet. For English, `execution-intent.ts` knows more. */
  waits?: string;
  /** Another take of the same is wanted. */
  again?: string;
  /** Something is to be changed, or the message asks a question. */
  changes?: string;
  /** Not only what the sentence names, or all but that. */
  all?: string;
  /** Nothing but what is selected or named. */
  only?: string;
}

/**
 * Optional keys belong to it as well, so any Saying may be asked for, even one for which a
 * language lists nothing. A key added to WordLists must also be added to the mapping in
 * `languages`, since Phrases demands a list for each Saying.
 */
export type Saying = keyof WordLists;

/**
 * Phrases are separated by a comma and a space; a comma alone would fuse two of them into one.
 * Where words stand between spaces, just the listed forms match, hence "delete, deletes, deleted,
 * deleting". Punctuation counts as a space, so "re run" also finds "re-run" and "un altra volta"
 * finds "un'altra volta". English has to stay the first entry, because `english` is taken from
 * that place. The names are mere labels, which Object.values drops.
 */
const LANGUAGES: Readonly<Record<string, WordLists>> = {
  English: {
    usual:
      'a, the, an, of, and, in, on, at, to, it, its, is, are, was, this, that, these, my, me, you, can, could, please, for, with, from, into, now, show, do, not, so, too, more, less, but, he, she, his, her, them, we, i, ok, yes, looks',
    deletes:
      'delete, deletes, deleted, deleting, remove, removed, removing, erase, discard, trash, scrap, get rid, throw, toss, dump, ditch, bin the, bin it, bin this, bin that, off the canvas, can go, undo, start over, replace, clean up, clean it up, tidy up, clear up, clear out, clear the canvas, clear it, clear everything, empty the canvas, keep only, only keep, just keep, merge the, merge them, no longer need, not need, wipe the, wipe it, in the bin, go away, disappear, vanish',
    makes: 'make, create, generate, render, run, queue, draw, paint, animate, prepare',
    again:
      'again, once more, redo, remake, rerun, re run, reroll, re roll, regenerate, re generate, retry, repeat, retake, from scratch, over again, do it over, another, second take, second version, seed, new version, new take, fresh one, fresh take, different one, one more time, one more take, attempt, other version',
    changes:
      'put, add, insert, write, rename, change, turn, swap, which, what, why, how, when, who, where',
    all: 'all, every, everything, everyone, both, rest, other, others, else, except, but, keep, stay, stays',
    only: 'only',
  },
  German: {
    usual: 'der, das, ein, eine, einen, einem, und, ist, ich, mir, mit, von, bitte, jetzt',
    deletes:
      'lösch, lösche, löschen, gelöscht, entfern, entferne, entfernen, weg, raus, wirf, schmeiß, schmeiss, verwirf, aufräumen, räum auf, räume auf, leere, leeren, ersetze, ersetzen, verschwinden, leer, müll, papierkorb',
    makes:
      'mach, mache, machen, erzeuge, erzeugen, generiere, generieren, erstelle, erstellen, zeichne, male',
    waits:
      'noch nicht generieren, noch nicht erzeugen, noch nicht rendern, noch nicht starten, noch nichts generieren, noch nichts erzeugen, generiere noch nicht, generiere noch nichts, generier noch nichts, generiere es noch nicht, generier es noch nicht, ohne zu generieren, ohne es zu generieren',
    again:
      'nochmal, noch mal, noch einmal, nochmals, erneut, wieder, neu, von vorn, neuer versuch, neue version, neuen version, neue variante, neuen versuch',
    changes:
      'setz, setze, füge, füg, ergänze, schreib, schreibe, ändere, änder, tausche, benenne, welche, welcher, welches, was, warum, wieso, wie',
    all: 'alle, alles, allen, beide, beiden, rest, andere, anderen, übrigen, außer, ausser, behalte, behalten, bleibt, bleiben',
    only: 'nur, bloß, bloss',
  },
  French: {
    usual: 'le, les, une, des, du, et, est, cette, ce, moi, avec, pour, dans',
    deletes:
      'supprime, supprimer, supprimez, efface, effacer, effacez, enlève, enlever, enlevez, retire, retirer, retirez, jette, jeter, jetez, vire, vide, vider, nettoie, nettoyer, remplace, remplacer, poubelle, disparaître, corbeille, ménage',
    makes: 'fais, faire, faites, crée, créer, créez, génère, générer, dessine, lance',
    waits:
      'génère pas encore, lance pas encore, générer pas encore, génère rien, sans générer, sans la générer, sans le générer',
    again:
      'encore, encore une fois, de nouveau, à nouveau, refais, refaire, refaites, recommence, relance, autre essai, autre version',
    changes:
      'mets, mettez, ajoute, ajouter, ajoutez, écris, change, renomme, quel, quelle, quels, quelles, pourquoi, comment, combien',
    all: 'tout, toute, tous, toutes, reste, autre, autres, sauf, garde, garder, gardez',
    only: 'seulement, uniquement, juste',
  },
  Spanish: {
    usual: 'el, los, las, una, del, y, es, esta, este, con, para, quiero',
    deletes:
      'borra, borrar, bórralo, bórrala, borre, borro, elimina, eliminar, elimínalo, elimine, elimino, quita, quitar, quítalo, quite el, quite la, suprime, tira, vacía, vaciar, limpia, limpiar, reemplaza, sustituye, desaparecer, papelera, limpieza',
    makes: 'haz, hazme, hacer, crea, crear, genera, generar, dibuja',
    waits:
      'no generes todavía, no lo generes todavía, no la generes todavía, todavía no lo generes, no generes aún, no lo generes aún, aún no lo generes, no generes nada, sin generar, sin generarlo, sin generarla',
    again:
      'otra vez, de nuevo, nuevamente, repite, repetir, rehaz, rehacer, otro intento, otra versión, semilla',
    changes: 'pon, ponle, añade, agrega, escribe, cambia, renombra, cuál, cuáles, por qué, cuánto',
    all: 'todo, todos, todas, ambos, ambas, resto, demás, otros, otras, menos, excepto, salvo, deja, conserva',
    only: 'solo, sólo, solamente, únicamente',
  },
  Portuguese: {
    usual: 'os, uma, um, do, da, com, isto, isso, esta, este, não, quero',
    deletes:
      'apaga, apagar, apague, apago, elimina, eliminar, elimine, exclui, excluir, exclua, excluo, remove, remover, remova, deleta, deletar, delete, tira, tirar, tire, limpa, limpar, limpe, esvazia, esvazie, substitui, substitua, desaparecer, lixo, lixeira',
    makes: 'faz, faça, fazer, cria, crie, gera, gere, gerar, desenha, desenhe',
    waits:
      'não gere ainda, ainda não gere, não gera ainda, ainda não gera, não gere nada, sem gerar',
    again:
      'outra vez, de novo, novamente, refaz, refazer, refaça, repete, repetir, repita, mais uma vez',
    changes:
      'põe, coloca, adiciona, acrescenta, escreve, muda, troca, renomeia, qual, quais, por que, porquê',
    all: 'tudo, todos, todas, ambos, ambas, resto, outros, outras, menos, exceto, salvo, deixa, mantém',
    only: 'só, apenas, somente',
  },
  Italian: {
    usual: 'il, lo, gli, una, un, della, di, e, questa, questo, con, voglio',
    deletes:
      'cancella, cancellare, cancellala, cancellalo, elimina, eliminare, eliminala, eliminalo, elimino, rimuovi, rimuovere, togli, togliere, toglila, butta, pulisci, svuota, sostituisci, sparire, cestino',
    makes: 'fai, fammi, fare, crea, creare, genera, generare, disegna',
    waits:
      'non generare ancora, non generarlo ancora, non generarla ancora, non generare nulla, non generare niente, senza generare, senza generarlo, senza generarla',
    again:
      'ancora, di nuovo, un altra volta, rifai, rifare, ripeti, ripetere, altro tentativo, altra versione',
    changes: 'metti, aggiungi, scrivi, cambia, rinomina, quale, quali, perché, quanto',
    all: 'tutto, tutti, tutte, entrambi, resto, altri, altre, tranne, eccetto, tieni, lascia',
    only: 'solo, soltanto, solamente',
  },
  Dutch: {
    usual: 'het, een, van, ik, dit, dat, deze, met, alsjeblieft',
    deletes:
      'verwijder, verwijderen, wis, wissen, weg, weggooien, gooi, opruimen, ruim op, vervang',
    makes: 'maak, maken, genereer, teken',
    waits: 'nog niet genereren, genereer nog niet, genereer nog niets, zonder te genereren',
    again: 'opnieuw, nog een keer, nogmaals, nog eens, herhaal',
    changes: 'zet, voeg, schrijf, verander, hernoem, welke, welk, wat, waarom, hoe',
    all: 'alle, alles, allebei, rest, andere, behalve, bewaar, houd',
    only: 'alleen, enkel',
  },
  Polish: {
    usual: 'ten, ta, tę, ze, się, jest, proszę, teraz, na, obraz, wideo',
    deletes:
      'usuń, usunąć, usuwaj, usuńcie, skasuj, skasować, wyrzuć, wyrzucić, wywal, wymaż, wyczyść, posprzątaj, zastąp, kosza',
    makes: 'zrób, zrobić, stwórz, wygeneruj, narysuj, przygotuj',
    waits: 'jeszcze nie generuj, nie generuj jeszcze, na razie nie generuj, bez generowania',
    again: 'jeszcze raz, ponownie, od nowa, znowu, znów, powtórz, powtórzyć',
    changes: 'dodaj, wstaw, napisz, zmień, nazwij, który, która, które, co, dlaczego, jak',
    all: 'wszystko, wszystkie, oba, obie, reszta, resztę, inne, pozostałe, oprócz, poza, zostaw',
    only: 'tylko',
  },
  Turkish: {
    usual: 'bir, bu, ve, için, ile, lütfen, şimdi, olsun',
    deletes:
      'sil, silin, siler, silebilir, sileyim, silinsin, silelim, kaldır, kaldırın, kaldırır, at, temizle, boşalt, çöpe',
    makes: 'yap, yapın, oluştur, üret, çiz, hazırla',
    waits: 'henüz oluşturma, henüz üretme, şimdilik üretme, oluşturmadan, üretmeden',
    again: 'tekrar, yeniden, bir daha, baştan, tekrarla',
    changes: 'ekle, koy, yaz, değiştir, adlandır, hangi, hangisi, ne, neden, nasıl',
    all: 'hepsi, hepsini, bütün, tüm, diğer, diğerleri, diğerlerini, kalan, hariç, dışında',
    only: 'sadece, yalnızca, yalnız',
  },
  Russian: {
    usual: 'и, в, на, с, со, это, эту, этот, мне, пожалуйста, теперь',
    deletes:
      'удали, удалите, удалить, убери, уберите, убрать, сотри, сотрите, стереть, выкинь, выкинуть, выбрось, выбросить, очисти, очистить, замени, заменить, корзину',
    makes: 'сделай, сделайте, создай, сгенерируй, нарисуй, подготовь',
    waits:
      'пока не генерируй, ещё не генерируй, еще не генерируй, не генерируй пока, пока не запускай, без генерации',
    again: 'ещё раз, еще раз, снова, заново, опять, переделай, переделать, повтори, повторить',
    changes:
      'добавь, добавьте, поставь, напиши, измени, переименуй, какой, какая, какие, что, почему, как',
    all: 'все, всё, всех, оба, обе, остальные, остальное, другие, кроме, оставь',
    only: 'только',
  },
  Japanese: {
    usual: 'の, を, は, が, に, して, です, ます',
    deletes: '削除, 消し, 消す, 消去, 片付, いらない, 要らない, 捨て, 取り除, 外して, ゴミ箱',
    makes: '作って, 生成, 描いて, 作成',
    waits: 'まだ生成しないで, 生成はまだ, 生成せずに, 生成しないで',
    again: 'もう一度, もう一回, 再度, 再生成, やり直, 作り直, 描き直',
    changes: '追加, 加えて, 入れて, 変えて, 変更, 書いて, どの, どれ, なぜ, どう, 何',
    all: '全部, すべて, 全て, 以外, 他の, ほかの, 残り, 残して',
    only: 'だけ',
  },
  Chinese: {
    usual: '的, 把, 个, 一, 这, 了, 是, 请',
    deletes: '删除, 删掉, 刪除, 刪掉, 删了, 清除, 清空, 移除, 去掉, 扔掉, 不要了, 垃圾桶, 回收站',
    makes: '做, 生成, 画, 制作, 创建',
    waits: '先不要生成, 先别生成, 还不要生成, 暂时不要生成, 先不生成, 暂不生成',
    again: '重新, 再次, 再来, 再做, 重做, 重画, 重来, 再生成, 再试',
    changes: '加上, 添加, 加入, 放在, 写上, 改成, 换成, 改名, 哪, 什么, 为什么, 怎么',
    all: '全部, 所有, 其他, 其它, 其余, 除了, 都, 留下, 保留',
    only: '只, 仅',
  },
  Korean: {
    usual: '이, 을, 를, 은, 는, 해줘',
    deletes: '삭제, 지워, 지우, 제거, 없애, 치워',
    makes: '만들어, 생성, 그려',
    waits: '아직 생성하지, 생성하지 마',
    again: '다시, 한 번 더, 한번 더',
    changes: '추가, 넣어, 바꿔, 써줘, 어떤, 어느, 무엇, 왜, 어떻게',
    all: '모두, 전부, 모든, 나머지, 다른, 빼고, 제외',
    only: '만 ',
  },
  Arabic: {
    usual: 'من, في, على, هذه, هذا, مع, لي, الآن',
    deletes:
      'احذف, احذفها, احذفه, أحذفها, أحذفه, أحذف, حذف, امسح, امسحها, امسحه, أزل, أزلها, أزله, تخلص, ارم',
    makes: 'اصنع, أنشئ, ارسم, ولد, جهز',
    waits: 'لا تولد بعد, لا تولدها بعد, بدون توليد, دون توليد',
    again: 'مرة أخرى, من جديد, مجددا, أعد, كرر',
    changes: 'أضف, ضع, اكتب, غير, غيّر, استبدل, أي, ما, ماذا, لماذا, كيف',
    all: 'كل, جميع, كلها, الباقي, باقي, الأخرى, عدا, إلا, باستثناء',
    only: 'فقط',
  },
  'Scandinavian languages': {
    usual: 'och, og, är, jeg, jag, bilden, billedet, bildet, till, på',
    deletes: 'radera, rensa, ta bort, kasta, slet, slett, fjern, smid ud',
    again: 'igen, igjen, en gång till, på nytt, en gang til',
  },
  Finnish: {
    usual: 'tämä, kuva, ja, on, tee',
    deletes: 'poista, pyyhi, heitä pois',
    again: 'uudelleen, uudestaan',
  },
  Hindi: {
    usual: 'है, को, में, का, की',
    deletes: 'हटा, हटाओ, हटाएं, मिटा, मिटाओ',
    again: 'फिर से, दोबारा',
  },
};

/** These are written without spaces, or with endings at their words. */
export const isWithoutSpaces = (text: string) =>
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}]/u.test(text);

/** Many people leave out accents, but not the two dots, which make another word of a German one. */
const withoutAccents = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/(?<=\p{sc=Latin})[\u0300-\u0307\u0309-\u036f]+/gu, '')
    .normalize('NFC');

/**
 * Takes the runs of letters, marks and digits, so "Génère-la!" gives "genere" and "la", and
 * "don't" gives "don" and "t". The marks have to be in the pattern: vowel signs of Hindi are
 * marks, and without them one word would fall into several. A text such as "?!" gives an empty
 * array instead of the null that `match` returns.
 */
export const wordsOf = (text: string): readonly string[] =>
  withoutAccents(text).match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];

/**
 * The spaces at both ends turn a plain `includes` into a search for whole words: " era " isn't in
 * " erase it ", but " erase " is. Since punctuation is gone, a phrase can also match across the
 * end of a sentence, as " clear it " does in "The sky is clear. It snows."
 */
const spaced = (text: string) => ` ${wordsOf(text).join(' ')} `;

/**
 * Phrases in Chinese, Japanese or Korean script stay bare and match inside a longer run, as "削除"
 * does in "古い画像を削除して". The space at the end of the Korean "만 " must stay: with it the phrase
 * matches just at the end of a word, without it also in "만들어", which asks to make something. An
 * absent list splits into one empty string, which the filter drops; as two spaces it would match a
 * message without words.
 */
const readPhrases = (list = '') =>
  list
    .split(', ')
    .filter(Boolean)
    .map((phrase) => (isWithoutSpaces(phrase) ? phrase : spaced(phrase)));

/**
 * Unlike in WordLists, each list is required here, so readLanguage can search for any Saying
 * without a check. A list that a language lacks becomes an empty array, on which `some` gives
 * false.
 */
type Phrases = Readonly<Record<Saying, readonly string[]>>;

/**
 * Built once when the module loads, in the order of LANGUAGES. Two things rest on that order: the
 * first entry is taken as `english`, and readLanguage finds the count of a language by its
 * position here.
 */
const languages = Object.values(LANGUAGES).map(
  (lists): Phrases => ({
    usual: readPhrases(lists.usual),
    deletes: readPhrases(lists.deletes),
    makes: readPhrases(lists.makes),
    waits: readPhrases(lists.waits),
    again: readPhrases(lists.again),
    changes: readPhrases(lists.changes),
    all: readPhrases(lists.all),
    only: readPhrases(lists.only),
  }),
);
/** People mix the names of buttons and other English words into their own language. */
const [english] = languages;

/** Tells whether a part of a message says something by one of its words. */
export type Language = (part: string, saying: Saying) => boolean;

/** Finds out the language of a message. */
export function readLanguage(message: string): Language {
  // The whole message is used, since a single sentence may hold too few known words to tell the
  // language. It takes the same form as the phrases; in the raw text, capitals, accents and
  // adjoining punctuation would hide matches.
  const words = spaced(message);
  // Phrases from all lists count, not just the `usual` ones, so a bare command also tells its
  // language. A phrase that the message repeats isn't counted again. "Lösche alle Bilder" gives
  // German 2, for "lösche" and "alle", and Dutch 1, for "alle".
  const counts = languages.map(
    (lists) =>
      Object.values(lists)
        .flat()
        .filter((phrase) => words.includes(phrase)).length,
  );
  // This is 0 if no phrase is known, as for a message wholly in Greek. Every language then equals
  // the highest count, which is why the filter below also asks for more than 0; without that, all
  // lists would be searched.
  const most = Math.max(...counts);
  // Languages that share the highest count are all kept: "elimina" alone gives 1 to Spanish,
  // Portuguese and Italian. English stays whatever its count. "Bitte delete das Bild" counts 2 for
  // German and 1 for English, and the deletion is still noticed through the English list.
  const spoken = languages.filter(
    (lists, place) => lists === english || (most > 0 && counts[place] === most),
  );
  // The languages are settled by now and hold for each part that is asked about later. That keeps
  // a Turkish "at", which is listed under `deletes`, out of "Draw a dog at the beach": English
  // counts 4 there and Turkish 1, so the Turkish lists aren't searched.
  return (part, saying) => {
    // The part needs the same form as the phrases, or whole words at its beginning and end
    // wouldn't match.
    const said = spaced(part);
    // One phrase from one of the kept languages is enough. Negation isn't considered: "Don't
    // delete it" says `deletes` too, so refusals have to be told apart by the caller.
    return spoken.some((lists) => lists[saying].some((phrase) => said.includes(phrase)));
  };
}
