/*
 * Checks how link addresses are classified and labelled, and how plugins that rewrite a parsed
 * Markdown tree add labels, file links, inline code and line breaks. The tests of the plugins
 * share one helper, which parses a text, runs the plugins on its tree and writes the result as one
 * compact string, so their expected values are in the notation of that helper. Classification,
 * text matching and the search for paths are called directly.
 */
import type { Root } from 'mdast';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { unified } from 'unified';
import { visit } from 'unist-util-visit';
import { describe, expect, it } from 'vitest';
import { classifySmartLink, linkTextMatchesTarget } from '../../services/links/smart-link';
import { filePathLinksPlugin, findPossibleFilePaths } from './file-path-links';
import { identifierCodePlugin } from './identifier-code';
import { lineBreaksPlugin } from './line-breaks';
import { SMART_LABEL, smartLinkLabelsPlugin } from './smart-link-labels';

const parser = unified().use(remarkParse).use(remarkGfm);

/** Writes a parsed text with links as [text](url "label"), code in backticks and line breaks as "|". */
function show(text: string, ...plugins: (() => (tree: Root) => void)[]): string {
  const tree = parser.parse(text);
  // The plugins return nothing and change the tree in place, so each one sees the changes of those
  // before it.
  for (const plugin of plugins) plugin()(tree);
  let shown = '';
  visit(tree, (node, _index, parent) => {
    // The text of a link is left to the branch for links, or it would appear twice. Bold text has
    // no branch, so its words appear without marks.
    if (node.type === 'text' && parent?.type !== 'link') shown += node.value;
    if (node.type === 'inlineCode') shown += `\`${node.value}\``;
    if (node.type === 'break') shown += '|';
    if (node.type === 'link') {
      const [child] = node.children;
      const label = node.data?.hProperties?.[SMART_LABEL];
      // Only the first child counts. If it has no value of its own, as with bold text, the
      // brackets stay empty.
      const words = child && 'value' in child ? child.value : '';
      shown += `[${words}](${node.url}${label ? ` "${label}"` : ''})`;
    }
  });
  return shown;
}

const GITHUB = 'https://github.com/acme/shop';

describe('links', () => {
  // Each expected value is the kind, a space and the label. The two kinds of port 8080 address
  // show that the ending decides: `y.pdf` is a file, `y` is a web page labelled with its host.
  it.each([
    ['src/app.py#L10C4', 'file app.py:10:4'],
    ['src/', 'folder src'],
    ['notes/plan%20b.md', 'document plan b.md'],
    ['mailto:a@b.c?subject=x', 'mail a@b.c'],
    ['tel:+1', 'phone +1'],
    [GITHUB, 'github acme/shop'],
    [`${GITHUB}/pull/42/files`, 'github PR #42'],
    [`${GITHUB}/issues/new`, 'github acme/shop/issues/new'],
    [`${GITHUB}/commit/${'ab'.repeat(20)}`, 'github abababa'],
    [`${GITHUB}/blob/main/src/main.py#L10-L20`, 'github main.py:10–20'],
    [`${GITHUB}/tree/fix/a`, 'github Branch: fix/a'],
    [`${GITHUB}/releases/tag/v1`, 'github Release v1'],
    [`${GITHUB}/actions/runs/7/job`, 'github Run #7'],
    ['https://www.github.com/acme/shop', 'web www.github.com · shop'],
    ['http://localhost:3000/', 'preview http://localhost:3000/'],
    ['http://127.0.0.1:3000/docs', 'preview http://127.0.0.1:3000/docs'],
    ['https://docs.google.com/document/d/1', 'document Google Doc'],
    ['https://figma.com/file/1/My-plan', 'document My plan'],
    ['https://a.b:8080/x/y.pdf', 'file y.pdf'],
    ['https://a.b:8080/x/y', 'web a.b:8080 · y'],
    ['ftp://a.b', undefined],
    ['#part', undefined],
  ])('classifies and labels %s', (link, expected) => {
    const smart = classifySmartLink(link);
    // An address that gets no smart link counts as undefined here, whether the classifier returns
    // null or undefined.
    expect(smart ? `${smart.kind} ${smart.label}` : undefined).toBe(expected);
  });

  // `MarkdownLink` replaces the text of a link by a short name only if this match is true.
  // `app.py` for `src/app.py` doesn't match, so such a text stays as written.
  it.each([
    ['src/app.py:10', 'src/app.py#L10', true],
    ['/home/me/p/src/app.py', 'src/app.py', true],
    ['app.py', 'src/app.py', false],
    ['a.b/c', 'https://a.b/c', true],
    ['a@b.c', 'mailto:a@b.c', false],
  ])('the link text %s matches the link address %s: %s', (text, link, isBare) => {
    expect(linkTextMatchesTarget(text, link)).toBe(isBare);
  });

  it('include the folder or repository in their label if the label would otherwise be ambiguous', () => {
    // Uses the address as the text too, because a link with words of its own, like "Look" below,
    // gets no label.
    const bare = (link: string) => `[${link}](${link})`;
    const label = (...links: string[]) => show(links.map(bare).join(' '), smartLinkLabelsPlugin);
    expect(label('src/app.py', 'test/app.py')).toContain('"src/app.py"');
    expect(label('src/app.py')).toContain('"app.py"');
    // The second link belongs to another repository, so "PR #1" alone wouldn't tell which one is
    // meant.
    expect(label(`${GITHUB}/pull/1`, 'https://github.com/acme/other')).toContain(
      '"acme/shop · PR #1"',
    );
    expect(show(`[Look](${GITHUB}/pull/1)`, smartLinkLabelsPlugin)).toBe(
      `[Look](${GITHUB}/pull/1)`,
    );
  });
});

describe('project files in prose', () => {
  it('are found with their line numbers, but not in code and links', () => {
    const text =
      'See src/app.py:42:7, /home/p/lib/b.ts and /etc/passwd. Also .env, e.g. README.md. `c/d.ts` [x](e/f.ts)';
    // These are only candidates, chosen by their form, which is why `e.g` is among them.
    // `/etc/passwd` is missing because it is outside the project folder, whose path is cut off
    // from `lib/b.ts`.
    expect(findPossibleFilePaths(parser.parse(text), '/home/p/')).toEqual([
      'src/app.py#L42C7',
      'lib/b.ts',
      '.env',
      'e.g',
      'README.md',
    ]);
  });

  it('are found in any script, with or without a space after them', () => {
    const files = ['설계.md', '文档/说明.md#L3', 'README.md', 'Übersicht.md'];
    const links = filePathLinksPlugin(undefined, new Set(files));
    expect(show('설계.md를 보세요. 见 文档/说明.md:3，请看README.md, Übersicht.md', links)).toBe(
      '[설계.md](설계.md)를 보세요. 见 [文档/说明.md:3](文档/说明.md#L3)，请看[README.md](README.md), [Übersicht.md](Übersicht.md)',
    );
  });

  it('become links if they exist, with their text unchanged', () => {
    const links = filePathLinksPlugin('/home/p', new Set(['src/app.py#L42', 'b.md']));
    // `c.md` isn't in the set and stays plain text. The period after `b.md` stays outside the
    // link.
    expect(show('See src/app.py:42, b.md. and c.md.', links)).toBe(
      'See [src/app.py:42](src/app.py#L42), [b.md](b.md). and c.md.',
    );
  });
});

it('identifiers such as MAX_RETRIES are formatted as inline code in an answer, but file paths and domains aren’t', () => {
  const text =
    'MAX_RETRIES os.path.join ValueError config.yaml example.com package.json Error module.Class x.y';
  expect(show(text, identifierCodePlugin)).toBe(
    '`MAX_RETRIES` `os.path.join` `ValueError` `config.yaml` example.com package.json Error module.Class x.y',
  );
  // `page.test.tsx` and `math.util.sum` have dots like `os.path.join`, which becomes code above.
  // The slashes before them make the difference, so a path must be judged as a whole.
  const paths = 'app/page.tsx app/page.test.tsx /lib/math.util.sum';
  expect(show(paths, identifierCodePlugin)).toBe(paths);
});

it('lineBreaksPlugin displays a newline in Markdown as a line break, not as a space', () => {
  // The second newline is inside bold text, so the plugin also has to reach nested text.
  expect(show('a\nb **c\nd**', lineBreaksPlugin)).toBe('a|b c|d');
});
