import { createDiagramCache } from './diagram-cache';
import { parseSafeSvg } from './diagram-svg';
import type { DiagramRequest, DiagramResponse } from './diagram-worker';

const MAX_LENGTH = 20_000;
const MAX_STATEMENTS = 1000;
const TIMEOUT_MS = 10_000;
/** How long to wait until the worker begins. On a busy computer, loading the large renderer can take long. */
const LOADING_MS = 60_000;

export type DiagramTheme = DiagramRequest['theme'];

/** Returns whether a diagram is small enough to be rendered. */
export function withinDiagramLimits(source: string): boolean {
  if (source.length > MAX_LENGTH) return false;
  return (source.match(/\r\n|[\r\n;]/g)?.length ?? 0) < MAX_STATEMENTS;
}

/** Escapes braces within labels in brackets. The renderer would otherwise read them as the shape of a node. */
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

/**
 * Renders a diagram in the worker. Only one call may run at a time, because the worker's responses don't say to which
 * request they belong.
 */
function draw(text: string, theme: DiagramTheme): Promise<string> {
  worker ??= createWorker();
  const currentWorker = worker;
  return new Promise((resolve, reject) => {
    const fail = (message: string) => {
      clearTimeout(timeout);
      endWorker();
      reject(new Error(message));
    };
    let timeout = setTimeout(() => fail('The diagram renderer took too long to load'), LOADING_MS);
    currentWorker.onmessage = ({ data }: MessageEvent<DiagramResponse>) => {
      clearTimeout(timeout);
      if ('hasBegun' in data) {
        const tooLong = `Mermaid render timed out after ${TIMEOUT_MS}ms`;
        timeout = setTimeout(() => fail(tooLong), TIMEOUT_MS);
      } else if ('svg' in data) resolve(data.svg);
      else reject(new Error(data.error));
    };
    currentWorker.onerror = ({ message }) =>
      fail(message || 'The diagram renderer could not be loaded');
    const id = `mermaid-${++lastNumber}`;
    currentWorker.postMessage({ id, text: escapeBraces(text), theme } satisfies DiagramRequest);
  });
}

const cache = createDiagramCache();
const keyOf = (text: string, theme: DiagramTheme) => `${theme}\0${text}`;
let queue: Promise<unknown> = Promise.resolve();

export const findCachedDiagram = (source: string, theme: DiagramTheme) =>
  cache.get(keyOf(source, theme));

/**
 * Waits for earlier diagrams, then renders this one. Returns null if it can't be shown, or if the request was aborted
 * in the meantime.
 */
export function renderDiagram(
  source: string,
  theme: DiagramTheme,
  signal: AbortSignal,
): Promise<string | null> {
  const render = async () => {
    const cachedDiagram = findCachedDiagram(source, theme);
    if (cachedDiagram !== undefined) return cachedDiagram;
    if (signal.aborted) return null;
    try {
      const svg = await draw(source, theme);
      if (!parseSafeSvg(svg)) {
        console.warn('[Mermaid] Unsafe or error SVG rejected. First 300 chars:', svg.slice(0, 300));
        return null;
      }
      cache.set(keyOf(source, theme), svg);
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
