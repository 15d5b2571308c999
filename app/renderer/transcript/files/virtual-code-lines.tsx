import { memo, useEffect, useMemo, useRef, useState } from 'react';
import { CodePart } from '../../kit/highlighted-code';
import { useCodeTokens } from '../../kit/use-code-words';
import { measureLongestLine } from './measure-longest-line';
import './virtual-code-lines.css';

const BLOCK_LINES = 100;

interface LineBlock {
  firstLine: number;
  lines: number;
  from: number;
  to: number;
}

/** Splits a long text into blocks. The browser only lays out the visible ones. */
function splitIntoBlocks(content: string): LineBlock[] {
  const blocks: LineBlock[] = [];
  let from = 0;
  let lines = 1;
  const endBlock = (to: number) => {
    blocks.push({ firstLine: blocks.length * BLOCK_LINES + 1, lines, from, to });
    // Skips the newline between two blocks, which belongs to neither of them.
    from = to + 1;
    lines = 1;
  };
  let newline = content.indexOf('\n');
  while (newline >= 0) {
    if (lines === BLOCK_LINES) endBlock(newline);
    else lines++;
    newline = content.indexOf('\n', newline + 1);
  }
  endBlock(content.length);
  return blocks;
}

const numbersOf = ({ firstLine, lines }: LineBlock) =>
  Array.from({ length: lines }, (_, index) => firstLine + index).join('\n');

interface CodeBlockLinesProps {
  block: LineBlock;
  code: string;
  words: Parameters<typeof CodePart>[0]['words'];
}

const CodeBlockLines = memo(function CodeBlockLines({ block, code, words }: CodeBlockLinesProps) {
  const element = useRef<HTMLDivElement>(null);
  const [isInSight, setIsInSight] = useState(false);
  useEffect(() => {
    const note = (event: Event) => setIsInSight(!(event as Event & { skipped: boolean }).skipped);
    const current = element.current;
    current?.addEventListener('contentvisibilityautostatechange', note);
    return () => current?.removeEventListener('contentvisibilityautostatechange', note);
  }, []);
  return (
    <div
      ref={element}
      className="code-lines__block"
      style={{ '--lines': block.lines } as React.CSSProperties}
    >
      <span className="code-lines__numbers" aria-hidden="true">
        {numbersOf(block)}
      </span>
      <code>
        <CodePart code={code} words={isInSight ? words : null} from={block.from} to={block.to} />
      </code>
    </div>
  );
});

interface VirtualCodeLinesProps {
  content: string;
  /** The language for syntax highlighting. With "text", nothing is highlighted. */
  language?: string;
  /** The line to scroll to. Pass a new object to scroll to the same line again. */
  target?: { line: number };
}

function TargetLine({ target }: { target: { line: number } }) {
  const element = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new `target` can request the same line again
  useEffect(() => {
    // Uses `void`, because an effect must not return the promise that some browsers return here.
    void element.current?.scrollIntoView({ block: 'center' });
  }, [target]);
  return (
    <div
      ref={element}
      className="code-lines__target"
      style={{ '--line': target.line } as React.CSSProperties}
    />
  );
}

/**
 * Shows all lines of a file with their numbers. Stays fast for very long files, because the browser only lays out the
 * visible lines.
 */
export function VirtualCodeLines({ content, language = 'text', target }: VirtualCodeLinesProps) {
  const blocks = useMemo(() => splitIntoBlocks(content), [content]);
  const width = useMemo(() => measureLongestLine(content), [content]);
  const words = useCodeTokens(content, language === 'text' ? null : language);
  const { firstLine = 1, lines = 1 } = blocks.at(-1) ?? {};
  const lastLine = firstLine + lines - 1;
  const digits = String(lastLine).length;
  return (
    <div
      className="code-lines"
      style={{ '--digits': digits, '--characters': width } as React.CSSProperties}
    >
      {target && target.line <= lastLine && <TargetLine target={target} />}
      {blocks.map((block) => (
        <CodeBlockLines key={block.firstLine} block={block} code={content} words={words} />
      ))}
    </div>
  );
}
