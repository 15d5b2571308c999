import {
  type ReactNode,
  startTransition,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { classNames } from '../../kit';
import { runWhenIdle } from '../../kit/run-when-idle';
import { KeepReadingPositionContext } from '../scrolling/keep-reading-position';
import { LONG_TEXT, type TextPiece } from './split-text';

/** The end of a long text is rendered first, because the chat is scrolled there. This length fills the window. */
const END_LENGTH = 10_000;
const PIECES_PER_STEP = 10;
/**
 * The maximum number of steps in which the rest of a long text is rendered. Each step makes the browser process all
 * earlier text again.
 */
const MAX_STEPS = 100;

const CHARACTERS_PER_PIXEL = 3;
const MAX_HEIGHTS = 20;
const heights = new Map<string, number>();

function keepHeight(text: string, height: number): void {
  // Does nothing if the chat is hidden, because its elements have no height then.
  if (height === 0) return;
  heights.delete(text);
  heights.set(text, height);
  const [oldest] = heights.keys();
  if (heights.size > MAX_HEIGHTS && oldest !== undefined) heights.delete(oldest);
}

/** Matches links, reference links, footnotes and plain URLs. */
const LINK = /\][([]|\[\^|https?:/g;
/** Counts each link as 100 characters, because links take longer to render than text. */
const LINK_LENGTH = 100;
const lengthOfLinks = (text: string) => LINK_LENGTH * (text.match(LINK)?.length ?? 0);
const lengthOf = ({ text }: TextPiece) => text.length + lengthOfLinks(text);

/** Returns how many pieces at the beginning of a long text are rendered later, because its end is rendered first. */
export function countPiecesToRenderLater(textPieces: readonly TextPiece[]): number {
  const lengths = textPieces.map(lengthOf);
  if (lengths.reduce((sum, length) => sum + length, 0) < LONG_TEXT) return 0;
  let [count, endLength] = [textPieces.length, 0];
  while (count > 0 && endLength < END_LENGTH) {
    count -= 1;
    endLength += lengths[count] ?? 0;
  }
  return lengthOfLinks(textPieces[count]?.text ?? '') < LONG_TEXT ? count : count + 1;
}

/**
 * Returns how many pieces will have been rendered after the next step, including those from earlier steps. Each step is
 * limited in the number of pieces and in the length of their text, so that it doesn't block the window.
 */
function getNextRenderedCount(
  pieces: readonly TextPiece[],
  renderedCount: number,
  textLength: number,
): number {
  const maxNewPieces = Math.max(PIECES_PER_STEP, Math.ceil(pieces.length / MAX_STEPS));
  const maxNewLength = Math.max(END_LENGTH, textLength / MAX_STEPS);
  let newPieces = 0;
  let newLength = 0;
  while (newPieces < maxNewPieces && newLength < maxNewLength) {
    newLength += pieces[renderedCount + newPieces]?.text.length ?? 0;
    newPieces++;
  }
  return renderedCount + newPieces;
}

interface GraduallyRenderedTextProps {
  text: string;
  pieces: readonly TextPiece[];
  className: string | undefined;
  children: ReactNode[];
}

/**
 * Renders the beginning of a long text in several steps, so that the window isn't blocked. Reserves the beginning's
 * expected height first, so that the end of the text, which is already visible, doesn't move.
 */
export function GraduallyRenderedText({
  text,
  pieces,
  className,
  children,
}: GraduallyRenderedTextProps) {
  const container = useRef<HTMLDivElement>(null);
  const keepReadingPosition = useContext(KeepReadingPositionContext);
  const [expectedHeight] = useState(() => heights.get(text) ?? text.length / CHARACTERS_PER_PIXEL);
  const [renderedCount, setRenderedCount] = useState(0);
  const [hasRealHeight, setHasRealHeight] = useState(false);
  const isComplete = renderedCount >= children.length;

  useEffect(() => {
    if (!isComplete) {
      const nextCount = getNextRenderedCount(pieces, renderedCount, text.length);
      return runWhenIdle(() => startTransition(() => setRenderedCount(nextCount)));
    }
    const showRealHeight = () => flushSync(() => setHasRealHeight(true));
    const timer = setTimeout(() => {
      if (container.current) keepReadingPosition(container.current, showRealHeight);
    });
    return () => clearTimeout(timer);
  }, [renderedCount, pieces, text, isComplete, keepReadingPosition]);

  useLayoutEffect(() => {
    const element = container.current;
    if (hasRealHeight && element) return () => keepHeight(text, element.offsetHeight);
  }, [hasRealHeight, text]);

  return (
    <div
      ref={container}
      className={classNames(className, 'markdown-content__beginning')}
      data-drawing={!hasRealHeight || undefined}
      style={hasRealHeight ? undefined : { height: expectedHeight, contain: 'size' }}
    >
      {isComplete ? children : children.slice(0, renderedCount)}
    </div>
  );
}
