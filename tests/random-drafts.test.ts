/*
 * Performs random editing actions in the message field and compares the field with a simple model
 * after each one. Every action sends real input to the page and applies the expected effect to a
 * Draft, which holds the characters, the caret and the texts seen so far. Two chats have separate
 * drafts, and shown selects the one on the screen. The comparison reads only text, so a caret that
 * has drifted from the model shows up at a later edit.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { eventually, WAIT } from './eventually';
import { startPromptRecording } from './recorded-prompts';
import { showChat } from './sidebar-steps';

/** The number of random actions. Most of them consist of several keys. */
const STEPS = 800;
/**
 * The same seed produces the same numbers, so a failing sequence can be repeated. Another seed
 * gives another sequence of actions.
 */
const SEED = 99;

let hearing: Awaited<ReturnType<typeof startPromptRecording>>;

beforeAll(async () => {
  hearing = await startPromptRecording();
});
afterAll(() => hearing.stop());

/**
 * One character, counted as a whole code point, and whether it is inside inline code. The
 * backticks themselves are not stored.
 */
interface Sign {
  sign: string;
  isCode: boolean;
}

/** The content of the message field as a simple list of characters. */
interface Draft {
  signs: Sign[];
  /**
   * An index from 0 to the length of signs. The character before the caret is at caret - 1, and
   * the one after it is at caret.
   */
  caret: number;
  /** All texts that the message field has contained, because "Undo" may restore any of them. */
  past: Map<string, Sign[]>;
}

const lineBreak = { sign: '\n', isCode: false };

/**
 * Splitting at backticks puts code at the odd places. For example, "It `broke`" becomes "It ",
 * "broke" and an empty part, so only the five letters of "broke" are marked as code.
 */
const signsOf = (text: string): Sign[] =>
  text
    .split('`')
    .flatMap((part, place) => [...part].map((sign) => ({ sign, isCode: place % 2 === 1 })));

/**
 * Reverses signsOf. A backtick is written where a run of code begins or ends, so neighbouring code
 * characters share one pair. Beyond either end of the list there is no sign, which counts as plain
 * text.
 */
const written = (signs: Sign[]) =>
  signs
    .map(({ sign, isCode }, place) => {
      const begins = isCode && !signs[place - 1]?.isCode;
      const ends = isCode && !signs[place + 1]?.isCode;
      return `${begins ? '`' : ''}${sign}${ends ? '`' : ''}`;
    })
    .join('');

/**
 * None of these contains a backtick or a line break, so a typed word never changes between code
 * and plain text halfway. Several contain characters with a meaning in Markdown or HTML, which
 * must stay as typed.
 */
const WORDS = ['fix ', 'a_b', 'Map<T>', '24. ', '&lt; ', 'C:\\t', ' ', 'why? ', '[x'];
/** Texts such as users write with an input method for Chinese, Japanese or Korean. */
const CHOSEN_WORDS = ['请先', '，「重要」', 'ガイドを', '~20元', '설정에 '];

/** Clipboard contents as other programs create them. */
const PASTED = [
  { text: 'npm ci' },
  { text: 'fails with `Cannot find module`' },
  { text: '24. Dezember' },
  { text: '把`a.ts`改成「10~20」，再试' },
  { text: 'npm ci\nnpm test\n' },
  {
    text: 'let a = 1;\nreturn a;\n',
    html: '<div style="white-space: pre"><div>let a = 1;</div></div>',
  },
  { text: 'Why\n\nIt `broke`', html: '<h1>Why</h1><p>It <code>broke</code></p>' },
  { text: 'Total\n', html: '<table><tr><td>Total</td></tr></table>' },
  { text: 'a\tb\nc\td\n', html: '<table><tr><td>a</td><td>b</td></tr></table>' },
];

/** Returns a random number generator that creates the same numbers in each run. */
function randomFrom(seed: number) {
  let state = seed;
  return (below: number) => {
    // Math.imul and the shift keep the state between 0 and 2^32 - 1, so the result is from 0 to
    // below - 1. With seed 99, the first state is 1178692198, about 0.274 of the range, so
    // random(110) gives 30.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

it('random edits always produce the expected text in the message field', async () => {
  const { working, field, heard } = hearing;
  const { page } = working;
  const { keyboard } = page;
  const random = randomFrom(SEED);
  const chats = [await hearing.openChat(), await hearing.openChat()];
  const drafts = chats.map((): Draft => ({ signs: [], caret: 0, past: new Map([['', []]]) }));
  const log: string[] = [];
  // The chat opened last is the one on the screen.
  let shown = 1;
  let copied: Sign[] | null = null;
  const draft = () => drafts[shown] as Draft;

  // Sends all key presses at once, because waiting for each one would take minutes on a busy computer.
  const press = (key: string, times = 1) =>
    Promise.all(Array.from({ length: times }, () => keyboard.press(key)));
  /** Returns the text that the message field displays. Code is between backticks. */
  const drawn = () =>
    page.evaluate<string>(`(() => {
      const textOf = (node) => node.nodeName === 'CODE' ? '\`' + node.textContent + '\`' : node.textContent;
      const lines = [...document.querySelector('.prompt-markdown-editor').children];
      return lines.map((line) => [...line.childNodes].map(textOf).join('')).join('\\n');
    })()`);
  const method = await page.context().newCDPSession(page);
  // Imitates an input method: the first character and then the whole word appear as unfinished
  // text, and insertText confirms the word. Ordinary key presses would not cause these composition
  // events.
  const choose = async (word: string) => {
    for (const text of [word.slice(0, 1), word]) {
      const end = { selectionStart: text.length, selectionEnd: text.length };
      await method.send('Input.imeSetComposition', { text, ...end });
    }
    await method.send('Input.insertText', { text: word });
  };
  // Polls, because the page may still be processing keys. A failure displays the last 12 log
  // entries, which tell what led to it.
  const holds = () =>
    eventually(async () =>
      expect(await drawn(), log.slice(-12).join('\n')).toBe(written(draft().signs)),
    );
  // Replaces the given number of signs before the caret and moves the caret behind the new ones.
  // With the caret at 5, removing 2 and adding 3 leaves it at 6. The list is copied and not
  // changed, so arrays kept in past or read earlier stay valid.
  const put = (signs: Sign[], removed = 0) => {
    const { caret } = draft();
    const next = draft().signs.toSpliced(caret - removed, removed, ...signs);
    Object.assign(draft(), { signs: next, caret: caret - removed + signs.length });
    draft().past.set(written(next), next);
  };
  // Both neighbours must be code. At the edge of a code run, new text is expected to be plain,
  // which is why settle is called after moves that could leave the caret inside.
  const isInCode = () => {
    const { signs, caret } = draft();
    return Boolean(signs[caret - 1]?.isCode && signs[caret]?.isCode);
  };
  // False at the beginning of the draft and of each line, where pasted text is treated
  // differently.
  const isBehindWords = () => ![undefined, '\n'].includes(draft().signs[draft().caret - 1]?.sign);
  /** Moves the caret out of formatted code. Otherwise, text that is typed next would become part of the code. */
  const settle = async () => {
    const { signs, caret } = draft();
    if (signs.length === 0) return;
    // Moves one step away and back, so the model's caret stays correct. At the beginning there is
    // nothing to the left, so the first step goes right.
    for (const key of caret > 0 ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft'])
      await press(key);
  };
  const goToEnd = async () => {
    await press('Control+End');
    draft().caret = draft().signs.length;
    await settle();
  };

  // Each action has a weight and a function that performs it on the page and in the model. A
  // function may return without doing anything when the situation doesn't suit its action.
  const steps: Record<string, [weight: number, take: () => Promise<unknown>]> = {
    type: [
      40,
      async () => {
        const word = WORDS[random(WORDS.length)] ?? '';
        const isCode = isInCode();
        log.push(word);
        await Promise.all([...word].map((sign) => keyboard.press(sign)));
        // Adds the signs one by one, so that past also contains each partly typed word, to which
        // "Undo" may return.
        for (const sign of word) put([{ sign, isCode }]);
      },
    ],
    'choose a word': [
      10,
      async () => {
        const word = CHOSEN_WORDS[random(CHOSEN_WORDS.length)] ?? '';
        const isCode = isInCode();
        log.push(word);
        await choose(word);
        for (const sign of word) put([{ sign, isCode }]);
      },
    ],
    'begin a line': [
      8,
      async () => {
        if (isInCode()) return;
        await press('Shift+Enter');
        put([lineBreak]);
      },
    ],
    move: [
      14,
      async () => {
        const { signs, caret } = draft();
        // Moves by -6 to 6 places, limited to the draft. From caret 2, a move by -5 ends at 0, so
        // only two arrow keys are pressed.
        const to = Math.min(signs.length, Math.max(0, caret + random(13) - 6));
        log.push(`from ${caret} to ${to}`);
        await press(to < caret ? 'ArrowLeft' : 'ArrowRight', Math.abs(to - caret));
        draft().caret = to;
      },
    ],
    paste: [
      12,
      async () => {
        const { text, html } = PASTED[random(PASTED.length)] ?? { text: '' };
        const isLine = !text.trimEnd().includes('\n');
        // Inside code, text with backticks or line breaks is left out. Outside it, "24." is left
        // out at the beginning of a line, where Markdown reads a number with a dot as a list item.
        if (isInCode() ? /[`\n]/.test(text) : text.startsWith('24.') && !isBehindWords()) return;
        log.push(JSON.stringify(text));
        await page.evaluate(`navigator.clipboard.write([new ClipboardItem({
        'text/plain': ${JSON.stringify(text)}, ${html ? `'text/html': ${JSON.stringify(html)}` : ''}
      })])`);
        // The clipboard now holds other text, so the signs remembered from cutting or copying no
        // longer describe it.
        copied = null;
        const isCode = isInCode();
        await press('Control+v');
        // A single line pasted behind other text loses its final line break: "Total\n" adds
        // "Total" there, but keeps the break at the beginning of a line. Text of several lines
        // keeps it in both places.
        const joined = signsOf(isLine && isBehindWords() ? text.trimEnd() : text);
        put(isCode ? joined.map(({ sign }) => ({ sign, isCode })) : joined);
      },
    ],
    'cut or copy': [
      8,
      async () => {
        const { signs, caret } = draft();
        const count = Math.min(caret, 1 + random(8));
        if (count === 0) return;
        const isCut = random(2) === 0;
        log.push(`${isCut ? 'cut' : 'copy'} ${count}`);
        await press('Shift+ArrowLeft', count);
        await press(isCut ? 'Control+x' : 'Control+c');
        copied = signs.slice(caret - count, caret);
        // Cutting moves the model's caret left by count. After copying, the right arrow only
        // cancels the selection and returns to the old caret.
        if (isCut) put([], count);
        else await press('ArrowRight');
        await settle();
      },
    ],
    'paste what was cut or copied': [
      8,
      async () => {
        const isCode = isInCode();
        if (!copied || (isCode && copied.includes(lineBreak))) return;
        log.push(JSON.stringify(written(copied)));
        await press('Control+v');
        put(isCode ? copied.map(({ sign }) => ({ sign, isCode })) : copied);
      },
    ],
    undo: [
      3,
      async () => {
        await press('Control+z');
        // How much one "Undo" takes back isn't predicted. Any text the field has contained is
        // accepted, and the model takes over its signs. The caret is then unknown, so it is moved
        // to the end.
        const signs = await eventually(async () => {
          const text = await drawn();
          const earlier = draft().past.get(text);
          if (!earlier) throw new Error(`${log.slice(-12).join('\n')}\n${text}`);
          return earlier;
        });
        Object.assign(draft(), { signs });
        await goToEnd();
      },
    ],
    'change chats': [
      3,
      async () => {
        shown = 1 - shown;
        await showChat(page, chats[shown] ?? '');
        await field().click(WAIT);
        const { signs } = draft();
        // After the change, only the current text counts as a possible result of "Undo", until new
        // edits add others.
        draft().past = new Map([[written(signs), signs]]);
        await holds();
        await goToEnd();
      },
    ],
    'look through earlier prompts': [
      2,
      async () => {
        const text = written(draft().signs);
        if (!text.trim()) return;
        const look = async (key: string) => {
          await press(key);
          const prompt = await drawn();
          // Prompts displayed while browsing also become texts that "Undo" may restore.
          draft().past.set(prompt, signsOf(prompt));
          return prompt;
        };
        await press('Control+Home');
        for (let time = random(2); time >= 0; time--) await look('ArrowUp');
        // Presses the down arrow until the unfinished draft is back. The limit of 30 makes a lost
        // draft fail in the check below, where the loop would otherwise never end.
        for (let time = 0; time < 30 && (await look('ArrowDown')) !== text; time++);
        await holds();
        await goToEnd();
      },
    ],
    send: [
      2,
      async () => {
        const text = written(draft().signs).replace(/\n+$/, '');
        if (!text.trim()) return;
        await hearing.send();
        await eventually(() => expect(heard().at(-1)).toBe(text));
        Object.assign(draft(), { signs: [], caret: 0 });
        // Emptying the field bypasses put, and changing chats may have removed the empty text from
        // past, so it is added here.
        draft().past.set('', []);
      },
    ],
  };
  // Repeats each action as often as its weight, so a uniform pick follows the weights. They add up
  // to 110, so typing is chosen in about 36% of the steps.
  const wheel = Object.entries(steps).flatMap(([name, [weight, take]]) =>
    Array.from({ length: weight }, () => ({ name, take })),
  );

  for (let step = 0; step < STEPS; step++) {
    const { name, take } = wheel[random(wheel.length)] ?? {};
    log.push(`${step}. ${name}`);
    await take?.();
    await holds();
  }
});
