import type { ReactNode } from 'react';
import bash from 'refractor/bash';
import { refractor } from 'refractor/core';

refractor.register(bash);

type Words = ReturnType<typeof refractor.highlight>['children'];

const draw = (words: Words): ReactNode[] =>
  words.map((word, index) => {
    if (word.type === 'text') return word.value;
    if (word.type !== 'element') return null;
    const { className } = word.properties;
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: a word is known by its place
      <span key={index} className={Array.isArray(className) ? className.join(' ') : undefined}>
        {draw(word.children)}
      </span>
    );
  });

/** Code in the colours of its language, for an element that gives it font and ground. */
export const HighlightedCode = ({ code, language }: { code: string; language: 'bash' }) =>
  draw(refractor.highlight(code, language).children);
