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
import { whenIdle } from '../../kit/idle-moments';
import { HoldReaderContext } from '../scrolling/hold-reader';
import { LONG_TEXT, type Piece } from './split-text';

/** Fills any window, so that its reader misses nothing meanwhile. */
const END = 10_000;
const AT_ONCE = 10;
/** Each time the browser goes through all that is there. */
const MOST_TIMES = 100;

const CHARACTERS_PER_PIXEL = 3;
const MOST_KEPT = 20;
const heights = new Map<string, number>();

function keepHeight(text: string, height: number): void {
  // In a hidden chat it has none.
  if (height === 0) return;
  heights.delete(text);
  heights.set(text, height);
  const [oldest] = heights.keys();
  if (heights.size > MOST_KEPT && oldest !== undefined) heights.delete(oldest);
}

/** Also a footnote, or one whose address stands elsewhere. */
const LINK = /\][([]|\[\^|https?:/g;
/** A link takes as long to draw as so many characters. */
const LINK_LENGTH = 100;
const lengthOfLinks = (text: string) => LINK_LENGTH * (text.match(LINK)?.length ?? 0);
const lengthOf = ({ text }: Piece) => text.length + lengthOfLinks(text);

/** How many pieces of a text can be drawn after its end. */
export function countBeginning(pieces: readonly Piece[]): number {
  const lengths = pieces.map(lengthOf);
  if (lengths.reduce((sum, length) => sum + length, 0) < LONG_TEXT) return 0;
  let [count, end] = [pieces.length, 0];
  while (count > 0 && end < END) {
    count -= 1;
    end += lengths[count] ?? 0;
  }
  // A single line of very many links would hold up the window by itself.
  return lengthOfLinks(pieces[count]?.text ?? '') < LONG_TEXT ? count : count + 1;
}

/**
 * How many are drawn after the next moment: several lines, or a single table. Whoever goes to another
 * chat waits for them.
 */
function countNext(pieces: readonly Piece[], drawn: number, length: number): number {
  const atOnce = Math.max(AT_ONCE, Math.ceil(pieces.length / MOST_TIMES));
  const most = Math.max(END, length / MOST_TIMES);
  let [count, added] = [drawn, 0];
  while (count < drawn + atOnce && added < most) {
    added += pieces[count]?.text.length ?? 0;
    count += 1;
  }
  return count;
}

interface LongBeginningProps {
  text: string;
  /** Of the text: the first of them are the children. */
  pieces: readonly Piece[];
  className: string | undefined;
  children: ReactNode[];
}

/**
 * Draws its pieces bit by bit, in the room that all of them will take: the window answers meanwhile, and
 * what is read around them doesn't move.
 */
export function LongBeginning({ text, pieces, className, children }: LongBeginningProps) {
  const place = useRef<HTMLDivElement>(null);
  const holdReader = useContext(HoldReaderContext);
  const [room] = useState(() => heights.get(text) ?? text.length / CHARACTERS_PER_PIXEL);
  const [count, setCount] = useState(0);
  const [isWhole, setWhole] = useState(false);
  const isDrawn = count >= children.length;

  useEffect(() => {
    // Whoever goes to another chat meanwhile would wait for the pieces that come one after the other.
    if (!isDrawn) {
      const next = countNext(pieces, count, text.length);
      return whenIdle(() => startTransition(() => setCount(next)));
    }
    const timer = setTimeout(() => {
      if (place.current) holdReader(place.current, () => flushSync(() => setWhole(true)));
    });
    return () => clearTimeout(timer);
  }, [count, pieces, text, isDrawn, holdReader]);

  useLayoutEffect(() => {
    const element = place.current;
    if (isWhole && element) return () => keepHeight(text, element.offsetHeight);
  }, [isWhole, text]);

  return (
    <div
      ref={place}
      className={classNames(className, 'markdown-content__beginning')}
      data-drawing={!isWhole || undefined}
      style={isWhole ? undefined : { height: room, contain: 'size' }}
    >
      {isDrawn ? children : children.slice(0, count)}
    </div>
  );
}
