import { type CSSProperties, useEffect, useRef } from 'react';
import { HighlightedCode } from '../../kit';
import { CopyButton } from '../copy-button';
import './code-block.css';

/** Sets attributes for the sides on which the user can scroll to more code. The style sheet fades the code there. */
function markHiddenEdges(viewport: HTMLElement): void {
  const { scrollLeft, scrollWidth, clientWidth, dataset } = viewport;
  const mark = (edge: 'moreLeft' | 'moreRight', hidden: number) => {
    if (hidden > 1) dataset[edge] = 'true';
    else delete dataset[edge];
  };
  mark('moreLeft', scrollLeft);
  mark('moreRight', scrollWidth - clientWidth - scrollLeft);
}

/** Returns the ref for a scrollable code block. The code fades at the edges where the user can scroll to more code. */
function useHiddenEdges() {
  const ref = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const viewport = ref.current;
    if (!viewport) return;
    const update = () => markHiddenEdges(viewport);
    viewport.addEventListener('scroll', update, { passive: true });
    // Also calls `update` for the initial sizes.
    const sizes = new ResizeObserver(update);
    for (const element of [viewport, viewport.firstElementChild]) {
      if (element) sizes.observe(element);
    }
    return () => {
      viewport.removeEventListener('scroll', update);
      sizes.disconnect();
    };
  }, []);
  return ref;
}

const FIFTY_LINES = /(?:.*\n){50}|[\s\S]+/g;

/**
 * Code of at least this length isn't highlighted, and only its visible lines are laid out. Otherwise it would block the
 * window.
 */
const LONG_CODE = 12_000;

/**
 * Returns the number of lines and the length of the longest line. The browser reserves space for this size until the
 * lines are scrolled into view.
 */
function sizeOf(lines: string): CSSProperties {
  const each = lines.replace(/\n$/, '').split('\n');
  const characters = each.reduce((longest, line) => Math.max(longest, line.length), 0);
  return { '--lines': each.length, '--characters': characters } as CSSProperties;
}

/**
 * Renders code in blocks of 50 lines. While code is still arriving, the browser only has to lay out the last block
 * again. For long code, it only lays out the visible blocks.
 */
const CodeInBlocks = ({ code }: { code: string }) =>
  code.match(FIFTY_LINES)?.map((lines, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: lines are only added at the end
    <span key={index} className="markdown-code-block__lines" style={sizeOf(lines)}>
      <HighlightedCode code={lines} />
    </span>
  ));

interface CodeBlockProps {
  code: string;
  lang: string | null;
  variant: 'chat' | 'document';
  isGrowing: boolean;
}

export function CodeBlock({ code, lang, variant, isGrowing }: CodeBlockProps) {
  const viewport = useHiddenEdges();
  return (
    <div className={`markdown-code-block markdown-code-block--${variant}`}>
      <div className="markdown-code-block__scroll-area">
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would be wrong here, as there are no form fields */}
        <div
          ref={viewport}
          className="markdown-code-block__viewport"
          role="group"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the code can be scrolled with the keyboard
          tabIndex={0}
          aria-label="Code"
        >
          <code className="markdown-code-block__content">
            {isGrowing || code.length > LONG_CODE ? (
              <CodeInBlocks code={code} />
            ) : (
              <HighlightedCode code={code} language={lang} />
            )}
          </code>
        </div>
      </div>
      <CopyButton
        text={code}
        label="Copy code"
        copiedLabel="Copied code"
        className="markdown-code-block__copy-button"
      />
    </div>
  );
}
