/*
 * Renders markdown in a simulated page and compares its text, links and elements with what a
 * reader should see. Tests that render once use draw, while those that update a text or need
 * further providers render the result of content themselves. The cases cover answers and
 * documents, prompts that stay as typed, local addresses that open as previews, and project files
 * that become links after an asynchronous check. Many inputs are long on purpose, because long
 * texts are split into pieces and rendered in steps, which must not change the result.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ThemeRoot } from '../../kit';
import { PullRequestLinkProvider } from '../../pull-requests/pull-request-links';
import { CLOUD_PREVIEW_LINK } from '../../services/links/cloud-preview-links';
import {
  registerCloudPreview,
  unregisterCloudPreview,
} from '../../services/links/cloud-preview-registry';
import { CloudPreviewLinkProvider } from '../../services/links/use-cloud-preview-links';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { MarkdownContent } from './markdown-content';

// The stub never reports a size, so nothing in these tests can depend on a measured width or
// height.
beforeEach(() =>
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  ),
);
afterEach(() => {
  // Unmounts first, so that components are removed while the stub is still in place.
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Returns an element instead of rendering it, so that a test can pass it to rerender with other
 * props or wrap it in a provider.
 */
const content = (props: ComponentProps<typeof MarkdownContent>) => (
  <ThemeRoot>
    <PlatformProvider>
      <MarkdownContent {...props} />
    </PlatformProvider>
  </ThemeRoot>
);
const draw = (text: string, props: Partial<ComponentProps<typeof MarkdownContent>> = {}) =>
  render(content({ content: text, ...props })).container;

/**
 * Writes the resolved path into the page, so that a test can read it without loading a picture.
 */
const NamedPicture = ({ path, alt }: { path: string; alt: string }) => <i>{`${alt} ${path}`}</i>;

describe('markdown text', () => {
  it.each([
    ['>'.repeat(4000), 'blockquote'],
    ['- > '.repeat(2000), 'ul'],
  ])('keeps the text of thousands of nested quotations', (marks, selector) => {
    const deep = draw(`Hi\n\n${marks} end`);
    // At least ten levels have to become elements. The text must still end with a literal ">"
    // before "end", so the marks beyond the depth limit are kept as text instead of being dropped.
    expect(deep.querySelectorAll(selector).length).toBeGreaterThan(9);
    expect(deep.textContent).toMatch(/>\s+end\s*$/);
  });

  it.each([
    ['within a paragraph', ' ', '[a](https://a.example)', false],
    ['within a prompt', ' ', 'https://a.example', true],
    ['with a shared definition', ' ', '[a][b]', false],
    ['in separate paragraphs', '\n\n', '[a](https://a.example)', false],
    ['to a footnote', '\n\n', 'a[^b]', false],
  ])('renders 1500 links %s in steps and without icons', async (_, joint, link, isTyped) => {
    const links = Array(1500).fill(link).join(joint);
    const text = isTyped ? links : `${links}\n\n[b]: https://a.example\n\n[^b]: c`;
    const drawn = draw(text, { isTyped });
    expect(drawn.querySelectorAll('.markdown-content > p a').length).toBeLessThan(300);
    // The cases with separate paragraphs end here. The others wait for the remaining steps and
    // then check that the first link element with a child, such as an icon, doesn't exist.
    if (joint !== ' ') return;
    await waitFor(() => expect(drawn.querySelectorAll('a')).toHaveLength(1500));
    expect(drawn.querySelector('a > *')).toBeNull();
  });

  it('renders one large table per step, so that another chat can be opened in between', async () => {
    // Each table has 15,010 characters, more than the 10,000 at which a step stops taking further
    // pieces. One table therefore fills a step.
    const table = `|a|\n|-|\n|${'b'.repeat(15_000)}|`;
    const drawn = draw(Array(20).fill(table).join('\n\n'));
    const count = () => drawn.querySelectorAll('table').length;
    const counts = [count()];
    // The observer records the number of tables whenever the page changes, so that a step with two
    // tables can't be missed between two looks at the page.
    const observer = new MutationObserver(() => counts.push(count()));
    observer.observe(drawn, { childList: true, subtree: true });
    await waitFor(() => expect(count()).toBe(20));
    observer.disconnect();
    // Subtracts the previous count from each count. Because of the slice, the index already points
    // to the previous one: counts of 1, 2 and 3 give 1 and 1.
    const added = counts.slice(1).map((now, index) => now - Number(counts[index]));
    expect(Math.max(...added)).toBe(1);
  });

  it.each([
    ['renders a newline in a chat as a line break', 'a\nb', 'br', 1],
    ['starts an ordered list at its first number', '3. a\n4. b', 'ol[start="3"]', 1],
    ['renders an image as a link', '![a](https://x.y/z.png)', 'a[href="https://x.y/z.png"]', 1],
    ['never loads an image', '![a](https://x.y/z.png) ![b][c]\n\n[c]: d.png', 'img', 0],
    ['renders a linked image as a single link', '[![a](b.png)](c.md)', 'a', 1],
    ['shows HTML tags as text', '<b onclick="x()">a</b>', 'b', 0],
    ['removes the address of a javascript: link', '[a](javascript:x)', '[href]', 0],
    [
      'renders a completed task as a checked box',
      '- [x] a\n- [ ] b',
      '[aria-label="Completed task"]:checked',
      1,
    ],
    [
      'shows the source of an invalid diagram',
      '```diagram\n{}\n```\n\na',
      '[aria-label="Code"]',
      1,
    ],
  ])('%s', (_, text, selector, count) => {
    // A count of 0 means that the element must not exist. In the image case, the definition of "c"
    // makes the second image valid too, so both would be loaded if images were.
    expect(draw(text).querySelectorAll(selector)).toHaveLength(count);
  });

  it('shows a URL as it was written', () => {
    expect(draw('https://x.y/ä').textContent).toBe('https://x.y/ä');
  });

  it('ends a quoted URL at its closing quote, as in JSON', () => {
    const json = '{"a":"http://localhost:3000/","b":"https://a.b/?q=\'c\'&e","d":1}';
    const drawn = draw(json);
    expect(drawn.textContent).toBe(json);
    expect([...drawn.querySelectorAll('a')].map((link) => link.getAttribute('href'))).toEqual([
      'http://localhost:3000/',
      "https://a.b/?q='c'&e",
    ]);
    // Within inline code, the same text must come out unchanged as well.
    expect(draw(`\`${json}\``).textContent).toBe(json);
  });

  it("shows a URL of the chat's pull request as its number, even if the URL looks like that of a preview", () => {
    // A local address with a port could also be opened as a preview, so this checks which meaning
    // wins. The second address belongs to no pull request and keeps its text.
    const url = 'https://127.0.0.1:4430/ab/proj_ab0123456789/pulls/7';
    const conversation = { id: 'c', metadata: { pull_request: { url } } } as never;
    const { container } = render(
      <QueryClientProvider client={new QueryClient()}>
        <PullRequestLinkProvider conversation={conversation} project={null} onOpen={() => {}}>
          {content({ content: `${url} and https://127.0.0.1:3000/` })}
        </PullRequestLinkProvider>
      </QueryClientProvider>,
    );
    expect(container.textContent).toBe('PR #7 and https://127.0.0.1:3000/');
  });

  it('scrolls to a heading when the user clicks a link to it', () => {
    // The simulated page doesn't scroll. The mock records the element on which each call was made,
    // which is the place that the link leads to.
    const scrolled = vi.fn();
    Element.prototype.scrollIntoView = scrolled;
    const text = '## Getting *Started*!\n\na\nb\n\n# Über uns\n\n[us](#über-uns)';
    const container = draw(text, {
      variant: 'document',
      enableHeadingIds: true,
    });
    // The ID comes from the text without its emphasis: "Getting Started!" becomes lower case, its
    // space becomes a hyphen and the exclamation mark is dropped.
    expect(container.querySelector('h2')?.id).toBe('getting-started');
    // In a document, the newline between "a" and "b" stays a space, whereas a chat would show a
    // line break.
    expect(container.querySelector('br')).toBeNull();
    fireEvent.click(screen.getByRole('link'));
    expect(scrolled.mock.contexts).toEqual([screen.getByText('Über uns')]);
  });

  // Headings in an answer have no IDs, so "What is left" is found by turning its text into
  // "what-is-left". The footnote case has two links: the reference leads to the note, and the
  // arrow in the note leads back to the reference "1".
  it.each([
    ['a heading', '[it](#what-is-left) and more.\n\n## What is *left*', ['What is left']],
    ['a footnote and back', 'See there.[^1]\n\n[^1]: The note.', ['The note. ↩', '1']],
  ])('scrolls from a link to %s in an answer', (_, text, places) => {
    const scrolled = vi.fn();
    Element.prototype.scrollIntoView = scrolled;
    draw(text);
    for (const link of screen.getAllByRole('link')) fireEvent.click(link);
    expect(scrolled.mock.contexts.map((to) => (to as Element).textContent?.trim())).toEqual(places);
  });

  it('shows the images of a document only if they are files of the project', () => {
    const text = '![a](img/a%20b.png) [![c][c]](d.md) ![e](https://x.y/e.png) ![f](//x.y/f.png)';
    const container = draw(`${text}\n\n[c]: /c.svg`, {
      variant: 'document',
      documentBasePath: 'docs/read.md',
      Picture: NamedPicture,
    });
    const shown = [...container.querySelectorAll('i')].map((picture) => picture.textContent);
    // The first path is decoded and resolved against the folder of docs/read.md. The second starts
    // with a slash and therefore begins at the top of the project. The two on another host, one of
    // them without a scheme, never reach the picture component.
    expect(shown).toEqual(['a docs/img/a b.png', 'c c.svg']);
  });

  it('resolves links and footnotes in the same way when the text is split into pieces', () => {
    const text = (between: string) =>
      [
        '[a], [the b][B b] `[^2]` one[^1] two[^two] one[^1] [none] [^none]',
        'three[^2] two[^two]',
        '[a]: https://x.y/a "A"\n[b\nB]: <https://x.y/b b>\n[a]: https://x.y/no',
        '[^two]: Two [c]\n  more\n\n    and more\n[^2]: Three',
        '- c[^1]\n- [c][]\n\n> [c]: https://x.y/c',
        '[^1]: One',
        'last [a]',
      ].join(`\n\n${between}\n\n`);
    // About 500 characters between the blocks make the text long enough to be split, which puts
    // references and their definitions into different pieces.
    const words = 'Some words between them. '.repeat(20).trim();
    // Removes the filler paragraphs and the newlines, so that the markup of the short and the long
    // text can be compared directly.
    const markup = (between: string) =>
      draw(text(between))
        .querySelector('.markdown-content')
        ?.innerHTML.replaceAll(`<p>${between}</p>`, '')
        .replace(/\n+/g, '');
    const whole = markup('x');
    // The five links are "a" twice, "c" twice and "the b" once. Labels match regardless of case
    // and line breaks, and the first definition of "a" wins over the later one.
    expect(whole?.match(/href="https/g)).toHaveLength(5);
    // Each reference gets a link back from its note: three for "1", two for "two" and one for "2".
    // The "[^2]" in backticks is code, and "[^none]" has no note.
    expect(whole?.match(/href="#user-content-fnref/g)).toHaveLength(6);
    expect(markup(words)).toBe(whole);
  });

  it('shows very long code unchanged in fences and HTML tags', () => {
    // These 14,500 characters contain blank lines, list marks and something like a definition. A
    // split at any of them must not end the code.
    const code = '  let a = `b`; # c\n\n- [d]: e\n'.repeat(500);
    // The first fence has four backticks, so the three inside it are code. In the second, the
    // tildes indented by four spaces don't close the fence, and the code goes on to the last line.
    const fences = `a\n\n\`\`\`\`ts\n${code}\`\`\`\n\`\`\`\`\n~~~\n${code}    ~~~\nb\n~~~`;
    const shown = [...draw(fences).querySelectorAll('code')].map((one) => one.textContent);
    expect(shown).toEqual([`${code}\`\`\``, `${code}    ~~~\nb`]);
    const markup = `<pre>\n\`\`\`\n${code}\`\`\`\n</pre>`;
    // HTML tags are shown as text, so the fences between them must stay visible too.
    expect(draw(markup).textContent).toBe(markup);
  });

  it('shows the same text when very long blocks are rendered in pieces', () => {
    const words = `and so *on*${' and so on'.repeat(17)}`;
    const lines = (line: (n: number) => string) => Array.from({ length: 130 }, (_, n) => line(n));
    // Each block tests another way of splitting: tables with few and many columns, numbered items
    // with nested code, a long list within one item, a quotation, lines with HTML, one long
    // paragraph and 28,000 characters without a space.
    const blocks = [
      ['| a | b\\|c |', '|:-|-:|', ...lines((n) => `| ${n} | ${words} |`)],
      ['|a|b|c|d|e|f|g|', '|-|-|-|-|-|-|-|', ...lines((n) => `|${n}|${words}|c|d|e|f|g|`)],
      lines((n) => `1. ${n} ${words}\n   - more\n\n     \`\`\`\n     1. code\n     \`\`\``),
      ['3. all', ...lines((n) => `   - ${n} ${words}`), '4. end'],
      lines((n) => `> ${n} ${words}\n>\n> - more`),
      lines((n) => `<b>${n}</b> ${words.replaceAll('*', '')}`),
      [lines((n) => `Word ${n} ${words}.`).join(' ')],
      ['aGVsbG8'.repeat(4000)],
    ].map((block) => block.join('\n'));
    const textOf = ({ textContent }: Element) => textContent?.replace(/\s+/g, '');
    // Renders each block alone first, as the expected text for the blocks rendered together.
    // Whitespace is ignored, because the seams between pieces may add some.
    const apart = blocks.map((block) => {
      const text = textOf(draw(block, { isGrowing: true }));
      cleanup();
      return text;
    });
    const drawn = draw(blocks.join('\n\nBetween.\n\n'), { isGrowing: true });
    expect(textOf(drawn)).toBe(apart.join('Between.'));

    const lists = [...drawn.querySelectorAll<HTMLOListElement>('.markdown-content > ol')];
    // Picks the pieces of the list whose items are all written as "1.". Pieces that continue a
    // split item are left out, because such an item has no number of its own.
    const ofList = lists.filter(
      (list) => /^\s*\d+ and/.test(list.textContent ?? '') && !list.querySelector('.is-rest'),
    );
    // Without this, the loop below could pass on a list that was never split.
    expect(ofList.length).toBeGreaterThan(20);
    for (const { start, textContent } of ofList) {
      // The items count from 0 and the numbering from 1, so a piece whose text begins with "57
      // and" has to start at 58.
      expect(start).toBe(Number.parseInt(textContent ?? '', 10) + 1);
    }
  });

  it('removes a code fence around the whole text as soon as the text is complete', () => {
    const text = '```\n# a\n```';
    expect(draw(text).querySelector('h1')).not.toBeNull();
    // While the text grows, more could follow the closing fence, so the fence can't yet be taken
    // as a wrapper of the whole text.
    expect(draw(text, { isGrowing: true }).querySelector('h1')).toBeNull();
  });

  it('keeps the existing elements of the page when text is added and when the text is complete', () => {
    const paragraphs = Array.from(
      { length: 90 },
      (_, index) => `Paragraph ${index} of some words.`,
    );
    const text = `# Title\n\n${paragraphs.join('\n\n')}\n\nLast:\n\n- a`;
    const part = (end: number, isGrowing: boolean) =>
      content({ content: text.slice(0, end), isGrowing });
    const { container, rerender } = render(part(2000, true));
    const first = container.querySelector('h1');
    const markup = () => container.querySelector('.markdown-content')?.innerHTML;
    // Adds 7 characters at a time, from 2000 to roughly 2600, so that the text is often cut in the
    // middle of a word or paragraph.
    for (let end = 2000; end < text.length; end += 7) rerender(part(end, true));
    rerender(part(text.length, false));
    // Compares the element itself, not its content: a new heading with the same text would fail.
    expect(container.querySelector('h1')).toBe(first);
    const whole = markup();
    cleanup();
    // The updates must also end in the same markup as rendering the complete text once.
    expect(draw(text).querySelector('.markdown-content')?.innerHTML).toBe(whole);
  });

  it('highlights a code block once text follows it', () => {
    const code = '```ts\nlet a = 1;\n```\n\n';
    const text = `${code}${'Some words. '.repeat(40)}\n\n${code}`;
    const container = draw(text, { isGrowing: true });
    expect(container.querySelectorAll('[aria-label="Code"]')).toHaveLength(2);
    // The first block is finished because words follow it. The last one is at the end of a growing
    // text and could still change, so it isn't highlighted yet.
    expect(container.querySelectorAll('.markdown-code-block__lines')).toHaveLength(1);
  });

  it("doesn't render a diagram while the text grows", () => {
    // The fence is closed and text follows, which is enough to highlight code. A diagram still has
    // to wait until the text is complete.
    const text = '```mermaid\npie\n```\n\na';
    expect(draw(text, { isGrowing: true }).querySelector('figure')).toBeNull();
  });
});

describe('a typed prompt', () => {
  // Ordinary markdown would change many of these: the underscores of "__init__" would vanish into
  // bold text, "5. five" would be numbered 4, and "&lt;" would become a bracket.
  it.each([
    '--- a/cart.ts\n+++ b/cart.ts\n-  return 1;\n+  return items.reduce(add);',
    'def total(items):\n    return sum(items)\n\nTypeError: __init__() takes 1 argument',
    'Explain this error:',
    '^\\d+\\.\\d+$ in C:\\Users\\ada\\.config',
    'docker run --rm \\\n  --name web \\\n  nginx',
    '/**\n * Adds `a` and _b_.\n */',
    '* {\n  margin: 0;\n}',
    'NAME     READY\tSTATUS\nweb-55   0/1    \tError',
    'name: web\non:\n  push:\n    branches: [main]',
    '>>> print(1)\n1',
    '1) one\n2) two',
    '3. three\n5. five',
    '- one\nand mine',
    '~~~\ncode\n~~~',
    '```js\nnot closed',
    'Title\n===\n\n---',
    'x**2 + y**2, 2*3*4 and SELECT *, count(*)',
    'src/*.ts, test/*.ts and ~a~',
    'handlers[type](event), [key](value) and list![0](a/b)',
    'echo `date; ``a`b``, and /^[^*_`~]+(?:\\*|\\[x\\])$/',
    'Ada <ada@a.example> wrote <b>this</b>\n<br>\n&lt;',
    '[notes]: https://a.example/b\n[^1]: c',
    '# install first\nnpm ci\n# then\nnpm test',
    `a ruler:\n${'>'.repeat(5000)}`,
    '| a | b |\n| - | - |\n| 1 | 2 | 3 |',
    'curl -fsSL https://a.example/_b_/c.sh | sh, or www.a.example',
  ])("shows text that isn't composer markdown as typed: %j", (text) => {
    expect(draw(text, { isTyped: true }).textContent).toBe(text);
  });

  it('links URLs in brackets and quotes', () => {
    const text = 'curl <https://a.example/x> "https://a.example/x", (https://a.example/x)';
    // A space at the beginning of the prompt must not change which links are found or where they
    // end.
    for (const prompt of [text, ` ${text}`]) {
      const links = draw(prompt, { isTyped: true }).querySelectorAll(
        '[href="https://a.example/x"]',
      );
      expect([...links].map((link) => link.textContent)).toEqual(
        Array(3).fill('https://a.example/x'),
      );
      cleanup();
    }
  });

  it('renders the markdown that the composer writes', () => {
    const text = [
      '# Title',
      '',
      '**bold** and *it*, ~~no~~ and `a  b`',
      '- [x] one',
      '- two',
      '  1. deep',
      '     npm ci',
      '',
      '> quoted',
      '> lines',
      '',
      '```js title',
      '  code',
      '```',
      '| a | b |\n| - | - |\n| 1 | 2 |',
      '![a](<b.png>) [c](<https://a.example/>)',
    ].join('\n');
    const prompt = draw(text, { isTyped: true });
    for (const name of 'h1 strong em del input ul>li ol>li blockquote [aria-label="Code"] table'.split(
      ' ',
    )) {
      // The selector is passed as the message, so that a failure tells which element is missing.
      expect(prompt.querySelector(name), name).not.toBeNull();
    }
    // One of the two is the image, which is shown as a link.
    expect(prompt.querySelectorAll('a')).toHaveLength(2);
    // The indentation of the second line belongs to the list and disappears, but the line break
    // stays as typed.
    expect(prompt.querySelector('ol p')?.textContent).toBe('deep\nnpm ci');
    expect(prompt.querySelector('blockquote')?.textContent?.trim()).toBe('quoted\nlines');
  });

  it('shows a list in an unusual style as typed, and still renders the markdown next to it', () => {
    const list = '  * one `a`\n  * two https://a.example/x';
    const prompt = draw(`# Title\n\n${list}\n\n**bold**\n- three`, { isTyped: true });
    // The composer doesn't write lists with indented asterisks, so the marks and backticks of this
    // one stay in the text.
    expect(prompt.textContent).toBe(`Title\n${list}\nbold\n\nthree\n`);
    // The six are the heading, one paragraph each for the odd list and the bold text, the link,
    // the bold text itself and the item "three".
    expect(prompt.querySelectorAll('h1, p, a, strong, li')).toHaveLength(6);
  });
});

it('opens a cloud preview from links and inline code, also by a middle click', () => {
  const address = 'http://localhost:3000/a';
  const previewUrl = 'https://preview.example/';
  registerCloudPreview('c', { expectedUrl: 'http://localhost:3000/', previewUrl });
  const openPreview = vi.fn();
  render(
    <CloudPreviewLinkProvider conversationId="c" openPreview={openPreview}>
      {content({ content: `See the cloud preview at \`${address}\`.` })}
    </CloudPreviewLinkProvider>,
  );
  // Browsers report a middle click as an auxclick event with button 1. It has to be cancelable, or
  // the handler couldn't keep the browser from following the link.
  const middle = { bubbles: true, cancelable: true, button: 1 };
  for (const link of screen.getAllByRole('link', { name: /^Open cloud preview|localhost/ })) {
    // The result is false when a handler has prevented the default action, so this proves that the
    // browser doesn't open the address itself.
    expect(fireEvent.click(link)).toBe(false);
    expect(fireEvent(link, new MouseEvent('auxclick', middle))).toBe(false);
  }
  const opened = [address, address, CLOUD_PREVIEW_LINK, CLOUD_PREVIEW_LINK];
  expect(openPreview.mock.calls.flat()).toEqual(opened);
  // The preview was registered outside the rendered components, so it is removed here by hand.
  unregisterCloudPreview('c');
});

it.each([true, false])(
  'shows local addresses as they were written, and opens them as previews (in a prompt: %s)',
  (isTyped) => {
    const openPreview = vi.fn();
    const text = 'Why does http://localhost:5000/ä fail but http://127.0.0.1:3000 works?';
    const { container } = render(
      <CloudPreviewLinkProvider conversationId="c" openPreview={openPreview}>
        {content({ content: text, isTyped })}
      </CloudPreviewLinkProvider>,
    );
    expect(container.textContent).toBe(text);
    for (const link of screen.getAllByRole('link')) fireEvent.click(link);
    // The page shows "ä", but the opened address has it percent-encoded. The second address is
    // passed on without an added slash.
    expect(openPreview.mock.calls.flat()).toEqual([
      'http://localhost:5000/%C3%A4',
      'http://127.0.0.1:3000',
    ]);
  },
);

it('opens a link to a file in the top folder of the project at the given line, unless the user selects its text', () => {
  const onOpenFile = vi.fn();
  draw('See [the page](index.html:12) and [a](javascript:1).', { onOpenFile });
  // Finds exactly one link or throws, so this also proves that the javascript: address didn't
  // become one.
  const link = screen.getByRole('link');
  // Selecting text with the mouse ends in a click on the link, which must not open the file.
  getSelection()?.selectAllChildren(link);
  fireEvent.click(link);
  expect(onOpenFile).not.toHaveBeenCalled();
  getSelection()?.removeAllRanges();
  fireEvent.click(link);
  // "index.html:" has the form of a URL scheme, yet it has to be read as a file name followed by a
  // line.
  expect(onOpenFile.mock.calls).toEqual([['index.html', 'L12']]);
});

describe('project files in a Markdown text', () => {
  const paths = Array.from({ length: 20 }, (_, index) => `src/f${index}.ts`);

  it('are checked once each, at most eight at a time, and again when the text is complete', async () => {
    // Holds the answers of the running checks, so that the test decides when each of them ends.
    const waiting: (() => void)[] = [];
    const fileExists = vi.fn(
      (path: string) =>
        new Promise<boolean>((resolve, reject) =>
          waiting.push(() => (path === 'src/f1.ts' ? reject(new Error('gone')) : resolve(true))),
        ),
    );
    const onOpenFile = vi.fn();
    const text = `${paths.join(' ')} src/f0.ts:4 README.md`;
    const props = { fileExists, onOpenFile, projectPath: '/p', isGrowing: true };
    const { container, rerender } = render(content({ content: text, ...props }));
    const answerAll = async () => {
      // Answers one check at a time, because each answer can start a waiting check that adds
      // itself to this list.
      while (waiting.length > 0) await act(async () => waiting.shift()?.());
    };
    expect(fileExists).toHaveBeenCalledTimes(8);
    await answerAll();
    // The 20 paths are checked once, although src/f0.ts occurs twice. README.md is still at the
    // end of a growing text and isn't checked yet.
    expect(fileExists).toHaveBeenCalledTimes(20);
    // The failed check of src/f1.ts leaves 19 files, and the second mention of src/f0.ts makes 20
    // links.
    expect(container.querySelectorAll('a')).toHaveLength(20);

    rerender(content({ content: `${text} src/new.ts`, ...props }));
    // README.md is now followed by more text and is checked, while src/new.ts has taken its place
    // at the end.
    expect(fileExists).toHaveBeenCalledTimes(21);
    expect(container.querySelectorAll('a')).toHaveLength(20);
    await answerAll();
    expect(container.querySelectorAll('a')).toHaveLength(21);

    act(() => screen.getByText('f0.ts:4').click());
    expect(onOpenFile).toHaveBeenCalledWith('src/f0.ts', 'L4');
    rerender(content({ content: text, ...props, isGrowing: false }));
    // The complete text has its files checked again. The first eight start at once and stay
    // unanswered, so 21 calls become 29.
    await waitFor(() => expect(fileExists).toHaveBeenCalledTimes(29));
  });

  it('get different labels if they have the same name, and are opened by their decoded path', async () => {
    const opened: string[] = [];
    // The long paragraph moves the two index.ts files into different pieces, which still have to
    // agree on labels that tell them apart.
    const paragraph = 'Some words between them. '.repeat(20);
    const text = `See src/a/index.ts.\n\n${paragraph}\n\nSee src/b/index.ts and [it](app/[id]/my%20page.ts).`;
    draw(text, {
      projectPath: '/p',
      fileExists: async () => true,
      onOpenFile: (path) => void opened.push(path),
    });
    // Waits for the asynchronous checks. By then the other label must be there as well, so it is
    // read without waiting.
    await screen.findByRole('link', { name: 'b/index.ts' });
    screen.getByRole('link', { name: 'a/index.ts' });
    for (const link of screen.getAllByRole('link')) fireEvent.click(link);
    expect(opened).toEqual(['src/a/index.ts', 'src/b/index.ts', 'app/[id]/my page.ts']);
  });

  it('keep their links while the files of another project folder are being checked', async () => {
    const props = { content: 'See src/a.ts and src/b.ts.', onOpenFile: () => {} };
    const links = () => [...container.querySelectorAll('a')];
    const { container, rerender } = render(
      content({ ...props, projectPath: '/p', fileExists: async () => true }),
    );
    await waitFor(() => expect(links()).toHaveLength(2));
    const [first] = links();
    const fileExists = async (path: string) => path === 'src/a.ts';
    rerender(content({ ...props, projectPath: '/q', fileExists }));
    // No new check has answered yet, so both links must still be there. Removing them meanwhile
    // would make the text flicker.
    expect(links()).toHaveLength(2);
    await waitFor(() => expect(links()).toHaveLength(1));
    // The remaining link must be the same element, not a new one in its place.
    expect(links()[0]).toBe(first);
  });

  it('become links immediately if an earlier check has found them', async () => {
    const props = { projectPath: '/p', onOpenFile: () => {} };
    const text = 'See src/old.ts.';
    render(content({ ...props, content: text, fileExists: async () => true }));
    await screen.findByRole('link');
    // Unmounting discards the state of the components, so the result has to be remembered outside
    // them.
    cleanup();

    // This check never answers, so the link below can come only from the earlier result.
    const fileExists = () => new Promise<boolean>(() => {});
    const later = render(content({ ...props, content: 'See', fileExists }));
    // The path arrives in an update, and the link must be there right after it, without waiting.
    later.rerender(content({ ...props, content: text, fileExists }));
    screen.getByRole('link', { name: 'old.ts' });
  });
});
