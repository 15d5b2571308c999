/*
 * Checks that Chinese, Japanese and Korean text, where marks and links often touch the words
 * around them, reads the same wherever the app shows it. Each place has a function that takes the
 * markdown and returns its words and, except for chat rows, its link targets. Each case runs
 * through all of these functions and is then converted to the composer's document and back, which
 * has to restore the source. The cases share one editor, which is destroyed after the last of
 * them.
 */
import { cleanup, render } from '@testing-library/react';
import { Editor } from '@tiptap/core';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { markdownToPlainText } from '../../../../base/common/markdown-to-plain-text';
import { getLinkOrImageName } from '../../composer/editor/link-references';
import { documentToMarkdown, markdownToDocument } from '../../composer/editor/prompt-document';
import { promptEditorExtensions } from '../../composer/editor/prompt-editor-extensions';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { MarkdownContent } from './markdown-content';

const editor = new Editor({ extensions: promptEditorExtensions, injectCSS: false });
beforeAll(() => void vi.stubGlobal('ResizeObserver', vi.fn()));
afterAll(() => {
  editor.destroy();
  vi.unstubAllGlobals();
});
afterEach(cleanup);

const PLACES = {
  'the field'(text: string) {
    const document = markdownToDocument(editor.schema, text);
    const links: string[] = [];
    // Links are read from the attributes of nodes, and so are the names that stand for them in the
    // text below.
    document.descendants(({ attrs }) => void (attrs.href && links.push(attrs.href)));
    const words = document.textBetween(0, document.content.size, '\n', ({ attrs }) => {
      return getLinkOrImageName({ attrs });
    });
    return { words, links };
  },
  'a prompt': (text: string) => drawn(text, true),
  'an answer': (text: string) => drawn(text, false),
  'a row': (text: string) => ({ words: markdownToPlainText(text) }),
};

function drawn(text: string, isTyped: boolean) {
  const { container } = render(
    <PlatformProvider>
      <MarkdownContent content={text} isTyped={isTyped} />
    </PlatformProvider>,
  );
  const links = [...container.querySelectorAll('a')].map((link) => link.getAttribute('href'));
  return { words: container.textContent, links };
}

it.each([
  ['10~20元，30~40元; 5~6명, 7~8명', '10~20元，30~40元; 5~6명, 7~8명'],
  ['**注意：**请**先保存**再说', '注意：请先保存再说'],
  ['これは**「重要」**です。~~「旧」~~も', 'これは「重要」です。「旧」も'],
  ['**중요(필독)**입니다', '중요(필독)입니다'],
  ['タスクを*選択しない*のが、*「最善」*でしょう', 'タスクを選択しないのが、「最善」でしょう'],
  ['默认**6 个手势**, 用API**密钥**也可', '默认6 个手势, 用API密钥也可'],
  [
    '请点 **"Star"** 或看[说明](https://a.example/b)。',
    '请点 "Star" 或看说明。',
    'https://a.example/b',
  ],
  [
    '技術文書の[textlint](https://a.example/?q=)ルール',
    '技術文書のtextlintルール',
    'https://a.example/?q=',
  ],
  ['看**[说明](https://a.example/b)**。', '看说明。', 'https://a.example/b'],
  ['先[**看** `a.ts`](https://a.example/b)吧', '先看 a.ts吧', 'https://a.example/b'],
  ['看https://a.example/b，再说', '看https://a.example/b，再说', 'https://a.example/b'],
  ['http://a.example/를 여세요', 'http://a.example/를 여세요', 'http://a.example/'],
])('renders %j as %j in the composer, prompts, answers and chat rows', (text, words, ...links) => {
  for (const [place, read] of Object.entries(PLACES)) {
    // The place is part of both sides so that a failure names it. Cases without a third column
    // expect an empty list of links.
    expect([place, read(text)]).toEqual([place, place === 'a row' ? { words } : { words, links }]);
  }
  // Angle brackets and U+2065 may be added on the way back, so they are removed before the
  // comparison.
  expect(
    documentToMarkdown(markdownToDocument(editor.schema, text).toJSON()).replaceAll(
      /[\u2065<>]/g,
      '',
    ),
  ).toBe(text);
});
