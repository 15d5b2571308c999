import { createDiagramCache } from './diagram-cache';
import { readDiagramSvg } from './diagram-svg';
import type { DiagramAnswer, DiagramRequest } from './diagram-worker';

const LONGEST_TEXT = 20_000;
const MOST_STATEMENTS = 1000;
const TIMEOUT_MS = 10_000;
/** The renderer is large: until it has begun, a busy machine may take its time. */
const LOADING_MS = 60_000;

export type DiagramTheme = DiagramRequest['theme'];

/** Whether a diagram is small enough to be drawn. */
export function withinDiagramLimits(text: string): boolean {
  if (text.length > LONGEST_TEXT) return false;
  return (text.match(/\r\n|[\r\n;]/g)?.length ?? 0) < MOST_STATEMENTS;
}

/** Brackets in braces are text, not the shape of something in it. */
const escapeBraces = (text: string) =>
  text.replace(/\[[^\]]+\]/g, (label) => label.replace(/\{([^}]*)\}/g, '#123;$1#125;'));

const createWorker = () =>
  new Worker(new URL('./diagram-worker.ts', import.meta.url), { type: 'module' });

let worker: Worker | null = null;
let lastNumber = 0;

function endWorker(): void {
  worker?.terminate();
  worker = null;
}

/** One at a time: the worker answers what it was asked last. */
function draw(text: string, theme: DiagramTheme): Promise<string> {
  worker ??= createWorker();
  const artist = worker;
  return new Promise((resolve, reject) => {
    const fail = (message: string) => {
      clearTimeout(timeout);
      endWorker();
      reject(new Error(message));
    };
    let timeout = setTimeout(() => fail('The diagram renderer took too long to load'), LOADING_MS);
    artist.onmessage = ({ data }: MessageEvent<DiagramAnswer>) => {
      clearTimeout(timeout);
      if ('hasBegun' in data) {
        const tooLong = `Mermaid render timed out after ${TIMEOUT_MS}ms`;
        timeout = setTimeout(() => fail(tooLong), TIMEOUT_MS);
      } else if ('svg' in data) resolve(data.svg);
      else reject(new Error(data.error));
    };
    artist.onerror = ({ message }) => fail(message || 'The diagram renderer could not be loaded');
    const id = `mermaid-${++lastNumber}`;
    artist.postMessage({ id, text: escapeBraces(text), theme } satisfies DiagramRequest);
  });
}

const cache = createDiagramCache();
const keyOf = (text: string, theme: DiagramTheme) => `${theme}\0${text}`;
let queue: Promise<unknown> = Promise.resolve();

export const findDiagram = (text: string, theme: DiagramTheme) => cache.get(keyOf(text, theme));

/** Null for a diagram that can't be shown; also for one that nobody waits for any more. */
export function renderDiagram(
  text: string,
  theme: DiagramTheme,
  signal: AbortSignal,
): Promise<string | null> {
  const render = async () => {
    const known = findDiagram(text, theme);
    if (known !== undefined || signal.aborted) return known ?? null;
    try {
      const svg = await draw(text, theme);
      if (!readDiagramSvg(svg)) {
        console.warn('[Mermaid] Unsafe or error SVG rejected. First 300 chars:', svg.slice(0, 300));
        return null;
      }
      cache.set(keyOf(text, theme), svg);
      return svg;
    } catch (error) {
      console.warn('[Mermaid] Render threw:', error);
      return null;
    }
  };
  const rendered = queue.then(render);
  queue = rendered;
  return rendered;
}
