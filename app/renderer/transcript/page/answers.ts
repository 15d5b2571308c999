/** Sample answers, each of which shows certain elements of markdown. */

const fence = (language: string, ...lines: string[]) =>
  [`\`\`\`${language}`, ...lines, '```'].join('\n');

/**
 * Mixes inline code, a path with a line number, a relative link, a highlighted fence, a table and
 * a quote. `rows.tsx` joins sixty copies of it into its growing answer, and `row-samples.ts` wraps
 * it in timeline blocks, so a change here shows up there too.
 */
const answer = `Each change is written before it is sent. You call \`enqueue\` as before; three things are new:

- Drafts have an \`id\`, and a later one replaces the earlier.
- The store lives in src/sync/draft-store.ts:12, one file for each notebook.
- Files of the last release are read as they are; the [format notes](docs/format.md) say how.

## Sending by hand

${fence(
  'ts',
  'const queue = new DraftQueue(new DraftStore(notebook.folder));',
  '',
  'await queue.flush(async (draft) => {',
  '  const answer = await server.send(draft, { retries: 3, timeout: 8000, signal });',
  '  if (!answer.ok) throw new SendError(answer.status);',
  '});',
)}

| After a quit | Before | Now |
| --- | --- | --- |
| Open in the editor | kept | kept |
| Waiting in the queue | lost | kept |

> A full disk still stops the queue. It says so, and goes on by itself.`;

/**
 * One bare address is followed by a comma, which must not become part of the link. The names in
 * the last line have no backticks, so showing them as code is up to the renderer.
 */
const links = `A pull request: https://github.com/acme/shop/pull/42
An issue: https://github.com/acme/shop/issues/7
A page: https://example.com/guide, and one by name: [the guide](https://example.com/guide)
The application: http://localhost:3000/login
Mail: a@example.com
A picture: ![The new page](https://example.com/new.png)

MAX_RETRIES and os.path.join are code, and so is TypeError.`;

/**
 * Numbering starts at 3, which shows whether the renderer keeps the first number. The indentation
 * by three columns holds the bullets and the paragraph inside item 4. Task items, strikethrough
 * and the footnote are extensions that plain CommonMark leaves as text.
 */
const lists = `Next, in this order:

3. Write the test
4. Mend the store
   - its reader
   - its writer

   Both read old files.
5. Publish

- [x] Written
- [ ] Tested

---

### What is left

Nothing that **matters**, and *little* else. ~~Everything.~~[^1]

[^1]: A note.`;

/**
 * The first and last fence name no language, one with shell commands and one with prose. The JSON
 * repeats 20 characters 12 times, so its 240 characters test a line wider than the block.
 */
const code = [
  fence('', '$ npm install', 'npm test'),
  fence(
    'python',
    '# Counts words',
    'def count(text: str) -> dict[str, int]:',
    '    return Counter(text.split())',
  ),
  fence(
    'json',
    `{ "long": "${'a line that goes on '.repeat(12)}", "count": 3, "isShort": false, "next": null }`,
  ),
  fence('diff', '-const old = 1;', '+const now = 2;'),
  fence('', 'Prose in a fence', 'stays plain.'),
].join('\n\n');

/**
 * Edges refer to nodes by `id`, so an id has to change in both lists. Description, status and
 * `line` are optional: two nodes have a title alone.
 */
const cards = {
  kind: 'flow',
  direction: 'LR',
  nodes: [
    { id: 'editor', title: 'Editor' },
    {
      id: 'queue',
      title: 'DraftQueue',
      description: 'one entry for each id',
      status: { label: 'changed', tone: 'info' },
    },
    {
      id: 'store',
      title: 'DraftStore',
      description: 'a file for each notebook',
      status: { label: 'new', tone: 'success' },
    },
    { id: 'server', title: 'Server' },
  ],
  edges: [
    { from: 'editor', to: 'queue', label: 'each change' },
    { from: 'queue', to: 'store', label: 'first' },
    { from: 'queue', to: 'server', label: 'then', line: 'dashed' },
  ],
};

/**
 * The tone serves as id, status label and status tone, which is how the edge finds `info` and
 * `success`. Quotes, angle brackets, `#` and `|` are there because HTML or diagram syntax could
 * take them for its own.
 */
const tones = {
  kind: 'flow',
  nodes: ['info', 'success', 'warning', 'danger', 'feature'].map((tone) => ({
    id: tone,
    title: `A "${tone}" <card> with a title that takes more than one line`,
    description: 'What it is about & more; on #1 | 2',
    status: { label: tone, tone },
  })),
  edges: [{ from: 'info', to: 'success', arrow: 'both', label: 'a | b (c) "d"' }],
};

/**
 * Again the labels hold characters with a meaning elsewhere, here also the semicolon, which can
 * end a statement in Mermaid.
 */
const talk = {
  kind: 'sequence',
  participants: [
    { id: 'a', label: 'Editor & co; <b>' },
    { id: 'b', label: 'Server' },
  ],
  messages: [
    { from: 'a', to: 'b', label: 'draft #1; "new": 5 > 3' },
    { from: 'b', to: 'a', label: 'kept', line: 'dashed' },
  ],
};

/**
 * `initial` names one state by its id, while `final` takes a list of ids.
 */
const states = {
  kind: 'state',
  states: [
    { id: 'open', label: 'Open "now"' },
    { id: 'end', label: 'Sent' },
  ],
  initial: 'open',
  final: ['end'],
  transitions: [{ from: 'open', to: 'end', label: 'send; then: wait' }],
};

/**
 * `JSON.stringify` escapes line breaks within strings, so no title can put three backticks on a
 * line of their own and end the fence early.
 */
const describeDiagram = (diagram: object) => fence('diagram', JSON.stringify(diagram, null, 2));

/**
 * These fences hold Mermaid source directly instead of the JSON description: a flowchart with four
 * shapes of node, and a pie chart.
 */
const drawn = [
  fence(
    'mermaid',
    'flowchart LR',
    '  A[Read {it}] --> B{Good?}',
    '  B -->|yes| C(Keep)',
    '  B -->|no| D[(Drop)]',
  ),
  fence('mermaid', 'pie title Time', '  "Tests" : 40', '  "Code" : 60'),
].join('\n\n');

/**
 * The parenthesis in the last label stays open, which Mermaid can't parse. It has to remain so, or
 * the sample no longer shows a refusal.
 */
const refused = fence(
  'mermaid',
  'flowchart LR',
  '  editor --> queue --> store',
  '  queue -.-> server[server (slow]',
);

/**
 * The keys become section names on the page, and `row-samples.ts` looks up two of them. A renamed
 * key still compiles there, but the lookup finds nothing. The table's long cell has 240 characters
 * without a space, so it can't wrap at words.
 */
export const answers: Readonly<Record<string, string>> = {
  'An answer': answer,
  'A diagram': `This is the road of a draft:\n\n${describeDiagram(cards)}`,
  'A refused diagram': refused,
  Links: links,
  Lists: lists,
  Code: code,
  Cards: describeDiagram(tones),
  'Messages and states': [describeDiagram(talk), describeDiagram(states)].join('\n\n'),
  'Drawn by hand': drawn,
  'From the right': 'פתחו את `open(a.txt)` עכשיו.',
  'A wide table': `| Why | Where |
|---|---|
| It has the words that people read while they wait. | ${'a_long_name_'.repeat(20)} |`,
};

/** An answer that tries to run scripts, load resources and navigate. None of that may succeed. */
export const hostileAnswer = `<script>window.hostile = 'script'</script>
<img src="x" onerror="window.hostile = 'img'">

[a](javascript:window.hostile='link') [b](JaVaScRiPt:window.hostile='link') [c](data:text/html,<script>top.hostile='data'</script>)
<javascript:window.hostile='auto'>

![x](javascript:window.hostile='picture) ![loads](https://hostile.example/picture.png)

${fence('mermaid', 'flowchart LR', '  A["<img src=x onerror=window.hostile=1>"] --> B["<script>window.hostile=2</script>"]', '  click A "javascript:window.hostile=3"', '  click B href "https://hostile.example/"')}

${describeDiagram({ kind: 'flow', nodes: [{ id: 'a', title: `"]; click a "javascript:window.hostile=4" <img src=x onerror=window.hostile=5>` }], edges: [] })}

${fence('html', '<script>window.hostile = 6</script>')}`;
