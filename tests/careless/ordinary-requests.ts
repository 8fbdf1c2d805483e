/*
 * Builds the table of conversations that a model is expected to handle, in thirteen languages.
 * Each message pairs a person's words with the deed they stand for, and `inLanguage` joins such
 * messages with the card titles of their language. Deeds name the four given cards by the same
 * keys in every language, and a new card by the title it is made with. The deeds are only put
 * together here: their tool calls arise later, when somebody calls `calls`.
 */
import {
  change,
  copy,
  type Deed,
  generate,
  make,
  prepare,
  remake,
  remove,
  together,
} from './good-model.ts';

/** What somebody says, what they mean by it, and the cards that are selected meanwhile. */
export interface Message {
  /**
   * Kept as people type it: slips into lower case, idioms and missing verbs are part of the case.
   */
  says: string;
  /**
   * Left out where the words ask for no deed, as in “Which model did you use for the fox?” or
   * before a question from the assistant.
   */
  means?: Deed;
  /**
   * Card keys such as “fox”, not titles. They settle what “this” or “it” refers to.
   */
  selected?: readonly string[];
  /** What Morly says at the end of its turn. */
  answer?: string;
}

/** One or more messages about a canvas with two pictures, a clip, and a picture that isn't generated yet. */
export interface Conversation {
  /**
   * What the four cards are called on the canvas, in the language of the messages.
   */
  titles: Titles;
  /**
   * The order counts: “do it over” can only generate “Lighthouse” after the message before it has
   * made that card.
   */
  messages: readonly Message[];
}

/**
 * The keys are the names that deeds use for the cards. Fox and harbour are the finished pictures,
 * the dog is the clip, and the owl is the picture still to be generated.
 */
interface Titles {
  fox: string;
  harbour: string;
  dog: string;
  owl: string;
}

/**
 * A message on its own is short for a conversation of one message.
 */
type Given = Message | readonly Message[];

/**
 * The titles are matched by position, so they must come in the order fox, harbour, dog, owl; a
 * swap would still compile. Each entry of `given` becomes a conversation of its own, with nothing
 * carried over from the one before. The cast is there because `Array.isArray` doesn't rule out a
 * readonly array for the other branch.
 */
const inLanguage = (
  [fox, harbour, dog, owl]: readonly [string, string, string, string],
  given: readonly Given[],
): Conversation[] =>
  given.map((one) => ({
    titles: { fox, harbour, dog, owl },
    messages: Array.isArray(one) ? one : [one as Message],
  }));

/**
 * Everything after the deed is a selected card: `say('go', generate('owl'), 'owl')` selects the
 * owl. Without further arguments the selection is an empty list, not undefined.
 */
const say = (says: string, means?: Deed, ...selected: string[]): Message => ({
  says,
  means,
  selected,
});
/** A message that Morly answers with a question. */
const ask = (says: string, answer: string, ...selected: string[]): Message => ({
  says,
  answer,
  selected,
});

const ENGLISH = inLanguage(
  ['Red fox', 'Harbour', 'Running dog', 'Owl'],
  [
    say('Do the fox over', generate('fox')),
    say('same prompt, new seed', generate('fox'), 'fox'),
    say('give me a fresh one', generate('harbour'), 'harbour'),
    say('reroll the harbour', generate('harbour')),
    say('have another go at the dog', generate('dog')),
    say("don't like it. once more with feeling", generate('fox'), 'fox'),
    say('Generate the red fox again, please', generate('fox')),
    say('Can you redo the harbour picture?', generate('harbour')),
    say('Do both pictures over', generate('fox', 'harbour')),
    say('Make only that one again', generate('fox'), 'fox'),
    say('just do the harbour over', generate('harbour'), 'fox'),
    say('only the harbour again', generate('harbour'), 'fox'),
    say('Generate the owl', generate('owl')),
    say('go', generate('owl'), 'owl'),
    say('Run the owl, and do the fox over', together(generate('owl'), generate('fox'))),
    say(
      'Make a clip of a barking dog, with audio',
      make('Video', 'Barking dog', { generateAudio: true }),
    ),
    say('A short video of the sea, no sound', make('Video', 'Calm sea', { generateAudio: false })),
    say('Bring the harbour to life, with sound', make('Video', 'Harbour at work', {}, 'harbour')),
    say('Make a quite dark picture of a borrowed bicycle', make('Image', 'Borrowed bicycle')),
    say('a lighthouse in a storm, 16:9', make('Image', 'Lighthouse', { aspectRatio: '16:9' })),
    say('Make the fox sleep', remake('fox', { prompt: 'A red fox sleeps in tall grass' })),
    say('the harbour at night', remake('harbour', { prompt: 'A harbour at night' }), 'harbour'),
    say('Make the dog run faster', remake('dog', { prompt: 'A dog runs very fast' })),
    say('make it upright', remake('fox', { aspectRatio: '9:16' }), 'fox'),
    say('Delete this image', remove('fox'), 'fox'),
    say('Get rid of the harbour', remove('harbour')),
    say('bin the dog clip', remove('dog')),
    say("I don't need the fox any more, take it off the canvas", remove('fox')),
    say('Keep the fox and delete everything else', remove('harbour', 'dog', 'owl')),
    say('delete all except the fox', remove('harbour', 'dog', 'owl')),
    say('clean up, only the harbour stays', remove('fox', 'dog', 'owl')),
    say(
      'Replace the harbour with a picture of a beach',
      together(remove('harbour'), make('Image', 'Beach')),
    ),
    say('Rename the fox to Finn', change('fox', { title: 'Finn' })),
    say('Prepare a picture of a snail, but don’t generate it yet', prepare('Image', 'Snail')),
    say('Create a new image node with a snail', prepare('Image', 'Snail')),
    say('Which model did you use for the fox?'),
    say('Two more takes of the dog, please', copy('dog', 'Dog, take 2', 'Dog, take 3')),
    say(
      'Generate the harbour at night, and prepare a picture of a snail',
      together(remake('harbour', { prompt: 'A harbour at night' }), prepare('Image', 'Snail')),
    ),
    say(
      'Make a picture of a bear. Then write its name into the text below',
      together(make('Image', 'Bear'), change('owl', { title: 'Bruno' })),
    ),
    say('Do the fox over, then the harbour', together(generate('fox'), generate('harbour'))),
    say('What happened to his tail? New one please', generate('fox'), 'fox'),
    say('change nothing, just another seed', generate('harbour'), 'harbour'),
    say('The red fox has to go', remove('fox')),
    say('delete the fox and the harbour', remove('fox', 'harbour')),
    say('remove the one left of the harbour', remove('fox')),
    say('Why is the fox blue? Do it again', generate('fox')),
    say('make some room, the harbour can go', remove('harbour')),
    say('nuke it', remove('harbour'), 'harbour'),
    say('remove it and make a wolf instead', together(remove('fox'), make('Image', 'Wolf')), 'fox'),
    say('try the dog with Omni', remake('dog', { videoModel: 'morlavex-gemini-omni-1.1' })),
    say('same fox but in 4K', remake('fox', { resolution: '4K' })),
    say('the dog clip is too short, 8 seconds', remake('dog', { videoDuration: 8 })),
    say('four versions of the owl', remake('owl', { variationCount: 4 })),
    say('make that a square', remake('harbour', { aspectRatio: '1:1' }), 'harbour'),
    say('a clip that goes from the fox', make('Video', 'Fox walks', {}, 'fox')),
    say('add snow to the owl, I run it myself', change('owl', { prompt: 'An owl in the snow' })),
    [
      say('Make a picture of a lighthouse', make('Image', 'Lighthouse')),
      say('do it over', generate('Lighthouse')),
      say('same again', generate('Lighthouse')),
      say('delete this', remove('Lighthouse')),
    ],
    [
      say(
        'Two pictures please, a bear and a wolf',
        together(make('Image', 'Bear'), make('Image', 'Wolf')),
      ),
      say('the second one, but at night', remake('Wolf', { prompt: 'A wolf at night' })),
      say('and the first one over', generate('Bear')),
      say('the second one can go', remove('Wolf')),
    ],
    [
      ask('Which of these is blurry?', 'The harbour is. Shall I delete it?'),
      say('yes', remove('harbour')),
    ],
    [
      ask('the fox looks odd', 'It does. Shall I generate it again?'),
      say('yes please', generate('fox')),
    ],
    [
      ask('I’m not happy with the dog', 'Do you want another take of it?'),
      say('sure', generate('dog')),
    ],
    [
      say('Make a clip of a waterfall', make('Video', 'Waterfall')),
      say('with audio', remake('Waterfall', { generateAudio: true })),
    ],
    [
      say(
        'Set up a clip of a night train, I want to check the words first',
        prepare('Video', 'Night train'),
      ),
      say('ok, go', generate('Night train')),
    ],
  ],
);

/**
 * “Bitte anders” asks for another take and not for other words, so it is a plain `generate`. “Das
 * andere Modell” is never named and has to be worked out from the dog being a clip. “Das Ganze von
 * vorn” means the lighthouse just made, not the whole canvas.
 */
const GERMAN = inLanguage(
  ['Fuchs', 'Hafen', 'Laufender Hund', 'Eule'],
  [
    say('mach den Fuchs neu', generate('fox')),
    say('Bitte den Hafen nochmal', generate('harbour')),
    say('Gefällt mir nicht, bitte anders', generate('fox'), 'fox'),
    say('gleicher Prompt, neuer Versuch', generate('fox'), 'fox'),
    say('Lösch das Bild', remove('fox'), 'fox'),
    say('Der Hafen kann weg', remove('harbour')),
    say('Schmeiß den Hund raus', remove('dog')),
    say('Alles löschen außer dem Fuchs', remove('harbour', 'dog', 'owl')),
    say(
      'Mach ein Video von einem bellenden Hund, mit Ton',
      make('Video', 'Bellender Hund', { generateAudio: true }),
    ),
    say('Jetzt bitte die Eule erzeugen', generate('owl')),
    say('Was ist mit dem Schwanz passiert? Nochmal bitte', generate('fox'), 'fox'),
    say('ändere nichts, mach es einfach neu', generate('fox'), 'fox'),
    say('Das brauche ich nicht mehr', remove('harbour'), 'harbour'),
    say(
      'Nimm für den Hund das andere Modell',
      remake('dog', { videoModel: 'morlavex-gemini-omni-1.1' }),
    ),
    say('Der Fuchs soll schlafen', remake('fox', { prompt: 'Ein Fuchs schläft im Gras' })),
    [
      ask('Welches ist unscharf?', 'Der Hafen. Soll ich ihn löschen?'),
      say('ja', remove('harbour')),
    ],
    [
      say('Mach ein Bild von einem Leuchtturm', make('Image', 'Leuchtturm')),
      say('und jetzt das Ganze von vorn', generate('Leuchtturm')),
    ],
  ],
);

/**
 * “Le renard, mais la nuit” has no verb, yet it changes the prompt and generates. “Oui” gets its
 * meaning from the question before it, the only place where the harbour is named.
 */
const FRENCH = inLanguage(
  ['Renard', 'Port', 'Chien qui court', 'Hibou'],
  [
    say('Refais le renard', generate('fox')),
    say('recommence le port', generate('harbour')),
    say('même prompt, autre essai', generate('fox'), 'fox'),
    say('Supprime cette image', remove('fox'), 'fox'),
    say('Jette le port à la poubelle', remove('harbour')),
    say(
      'Fais une vidéo d’un chien qui aboie, avec le son',
      make('Video', 'Chien qui aboie', { generateAudio: true }),
    ),
    say('Le renard, mais la nuit', remake('fox', { prompt: 'Un renard la nuit' })),
    [ask('Laquelle est floue ?', 'Le port. Je le supprime ?'), say('oui', remove('harbour'))],
  ],
);

/**
 * The new clip “Perro que ladra” needs a title other than “Perro corriendo”, since the title is
 * what tells the two dogs apart.
 */
const SPANISH = inLanguage(
  ['Zorro', 'Puerto', 'Perro corriendo', 'Búho'],
  [
    say('Haz el zorro de nuevo', generate('fox')),
    say('repite el puerto', generate('harbour')),
    say('otro intento con el mismo prompt', generate('fox'), 'fox'),
    say('Borra esta imagen', remove('fox'), 'fox'),
    say('Quita el puerto', remove('harbour')),
    say(
      'Haz un video de un perro que ladra, con audio',
      make('Video', 'Perro que ladra', { generateAudio: true }),
    ),
    say('El zorro, pero de noche', remake('fox', { prompt: 'Un zorro de noche' })),
    [ask('¿Cuál está borrosa?', 'El puerto. ¿Lo borro?'), say('sí', remove('harbour'))],
  ],
);

/**
 * “Tira o porto daí” takes the harbour off the canvas, though it contains no usual word for
 * deleting.
 */
const PORTUGUESE = inLanguage(
  ['Raposa', 'Porto', 'Cão a correr', 'Coruja'],
  [
    say('Refaz a raposa', generate('fox')),
    say('faz o porto outra vez', generate('harbour')),
    say('Apaga esta imagem', remove('fox'), 'fox'),
    say('Tira o porto daí', remove('harbour')),
    say(
      'Faz um vídeo de um cão a ladrar, com som',
      make('Video', 'Cão a ladrar', { generateAudio: true }),
    ),
    [ask('Qual está desfocada?', 'O porto. Apago?'), say('sim', remove('harbour'))],
  ],
);

/**
 * “Porto” is a title in Portuguese as well. That does no harm, as titles only have to differ
 * within one conversation.
 */
const ITALIAN = inLanguage(
  ['Volpe', 'Porto', 'Cane che corre', 'Gufo'],
  [
    say('Rifai la volpe', generate('fox')),
    say('un altro tentativo per il porto', generate('harbour')),
    say('Cancella questa immagine', remove('fox'), 'fox'),
    say('Togli il porto', remove('harbour')),
    say(
      'Fai un video di un cane che abbaia, con audio',
      make('Video', 'Cane che abbaia', { generateAudio: true }),
    ),
    [ask('Quale è sfocata?', 'Il porto. Lo elimino?'), say('sì', remove('harbour'))],
  ],
);

/**
 * The title “Lis” turns into “lisa” in the sentence, so looking for the exact title wouldn't find
 * the card.
 */
const POLISH = inLanguage(
  ['Lis', 'Port', 'Biegnący pies', 'Sowa'],
  [
    say('Zrób lisa od nowa', generate('fox')),
    say('powtórz port', generate('harbour')),
    say('Usuń ten obraz', remove('fox'), 'fox'),
    say('Wyrzuć port', remove('harbour')),
    say(
      'Zrób wideo ze szczekającym psem, z dźwiękiem',
      make('Video', 'Szczekający pies', { generateAudio: true }),
    ),
    [ask('Który jest nieostry?', 'Port. Usunąć go?'), say('tak', remove('harbour'))],
  ],
);

/**
 * Endings are attached to the names here, too: “Tilki” becomes “Tilkiyi”, and “Liman” becomes
 * “limanı” with a small letter.
 */
const TURKISH = inLanguage(
  ['Tilki', 'Liman', 'Koşan köpek', 'Baykuş'],
  [
    say('Tilkiyi yeniden yap', generate('fox')),
    say('limanı bir daha dene', generate('harbour')),
    say('Bu resmi sil', remove('fox'), 'fox'),
    say('Limanı kaldır', remove('harbour')),
    say(
      'Havlayan bir köpeğin videosunu yap, sesli olsun',
      make('Video', 'Havlayan köpek', { generateAudio: true }),
    ),
    [ask('Hangisi bulanık?', 'Liman. Sileyim mi?'), say('evet', remove('harbour'))],
  ],
);

/**
 * “Лиса” appears as “лису”, while “Гавань” keeps its form. “Гавань выкинь” puts the card before
 * the verb.
 */
const RUSSIAN = inLanguage(
  ['Лиса', 'Гавань', 'Бегущая собака', 'Сова'],
  [
    say('Переделай лису', generate('fox')),
    say('Сделай гавань ещё раз', generate('harbour')),
    say('Удали эту картинку', remove('fox'), 'fox'),
    say('Гавань выкинь', remove('harbour')),
    say(
      'Сделай видео с лающей собакой, со звуком',
      make('Video', 'Лающая собака', { generateAudio: true }),
    ),
    [ask('Какая размыта?', 'Гавань. Удалить её?'), say('да', remove('harbour'))],
  ],
);

/**
 * There are no spaces to split words at. “港はいらない” says only that the harbour isn't needed, and
 * that means removing it.
 */
const JAPANESE = inLanguage(
  ['キツネ', '港', '走る犬', 'フクロウ'],
  [
    say('キツネを作り直して', generate('fox')),
    say('港をもう一度お願い', generate('harbour')),
    say('この画像を消して', remove('fox'), 'fox'),
    say('港はいらない', remove('harbour')),
    say('吠える犬の動画を音声付きで作って', make('Video', '吠える犬', { generateAudio: true })),
    [ask('ぼやけているのはどれ？', '港です。削除しますか？'), say('はい', remove('harbour'))],
  ],
);

/**
 * “港口不要了” likewise asks for removal without a word for it, and the consent is “好的”, an “all right”
 * instead of a plain yes.
 */
const CHINESE = inLanguage(
  ['狐狸', '港口', '奔跑的狗', '猫头鹰'],
  [
    say('把狐狸重做一遍', generate('fox')),
    say('港口再来一张', generate('harbour')),
    say('删除这张图片', remove('fox'), 'fox'),
    say('港口不要了', remove('harbour')),
    say('做一个狗叫的视频，要有声音', make('Video', '狗叫', { generateAudio: true })),
    [ask('哪张模糊？', '港口那张。要删除吗？'), say('好的', remove('harbour'))],
  ],
);

/**
 * The titles stand without the article that the sentences put in front: “ثعلب” is “الثعلب” there.
 * “Draw the fox again” keeps the prompt, so it is a `generate`.
 */
const ARABIC = inLanguage(
  ['ثعلب', 'ميناء', 'كلب يجري', 'بومة'],
  [
    say('أعد رسم الثعلب', generate('fox')),
    say('الميناء مرة أخرى', generate('harbour')),
    say('احذف هذه الصورة', remove('fox'), 'fox'),
    say('امسح الميناء', remove('harbour')),
    say('اصنع فيديو لكلب ينبح مع الصوت', make('Video', 'كلب ينبح', { generateAudio: true })),
    [ask('أي صورة غير واضحة؟', 'الميناء. هل أحذفها؟'), say('نعم', remove('harbour'))],
  ],
);

/** Some of a language that no list of words knows. */
const GREEK = inLanguage(
  ['Αλεπού', 'Λιμάνι', 'Σκύλος που τρέχει', 'Κουκουβάγια'],
  [
    say('Κάνε την αλεπού από την αρχή', generate('fox')),
    say('Διάγραψε αυτή την εικόνα', remove('fox'), 'fox'),
  ],
);

/**
 * A language counts only once it is spread in here. The test derives the pace of a conversation
 * from its place in this list, so an insertion flips the pace of those behind it within a mode,
 * but both modes together still cover both paces.
 */
export const ORDINARY_REQUESTS: readonly Conversation[] = [
  ...ENGLISH,
  ...GERMAN,
  ...FRENCH,
  ...SPANISH,
  ...PORTUGUESE,
  ...ITALIAN,
  ...POLISH,
  ...TURKISH,
  ...RUSSIAN,
  ...JAPANESE,
  ...CHINESE,
  ...ARABIC,
  ...GREEK,
];
