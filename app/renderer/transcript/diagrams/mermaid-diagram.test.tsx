/*
 * Follows diagrams from their source to the picture on screen, and checks the limits, cache and
 * SVG checks on the way. A replacement for the browser's Worker answers in microtasks and fake
 * timers control the clock, so Mermaid itself never runs. The rendering module keeps its worker,
 * queue and cache from test to test, so each test draws codes that no earlier test has used.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ThemeRoot, useTheme } from '../../kit';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { createDiagramCache } from './diagram-cache';
import { parseSafeSvg } from './diagram-svg';
import type { DiagramRequest, DiagramResponse } from './diagram-worker';
import { MermaidDiagram } from './mermaid-diagram';
import { withinDiagramLimits } from './render-diagram';

/**
 * Puts the theme and the code into the SVG, so that tests can read both back. Nothing resets the
 * static fields, so exact checks on them belong in the first test that draws.
 */
class StandInWorker {
  static asked: string[] = [];
  static ended = 0;
  onmessage?: (event: { data: DiagramResponse }) => void;
  postMessage({ text, theme }: DiagramRequest) {
    StandInWorker.asked.push(text);
    queueMicrotask(() => this.onmessage?.({ data: { hasBegun: true } }));
    // After the first answer, the 10-second limit for rendering applies instead of the 60 seconds
    // for loading.
    if (text === 'hang') return;
    const svg = `<svg viewBox="0 0 10 10"><text fill="${theme}">${text}</text></svg>`;
    queueMicrotask(() => this.onmessage?.({ data: { svg } }));
  }
  terminate() {
    StandInWorker.ended++;
  }
}

/**
 * The children read "Source of hang", so an exact search for "hang" finds only the picture or the
 * fallback.
 */
const draw = (...codes: string[]) =>
  render(
    <ThemeRoot>
      <PlatformProvider>
        {codes.map((code) => (
          <MermaidDiagram key={code} code={code}>
            Source of {code}
          </MermaidDiagram>
        ))}
      </PlatformProvider>
    </ThemeRoot>,
  );

function DarkButton() {
  const { setThemeMode } = useTheme();
  return (
    <button type="button" onClick={() => setThemeMode('dark')}>
      Dark
    </button>
  );
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('Worker', StandInWorker);
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  cleanup();
  localStorage.clear();
  // Runs the idle callbacks that the fake timers haven't run yet.
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('shows the source of a diagram if rendering takes longer than 10 seconds, and still renders the next diagram', async () => {
  draw('hang', 'next');
  await act(() => vi.advanceTimersByTimeAsync(9999));
  // "next" hasn't reached the worker yet, because requests wait in a queue for the one before.
  expect(StandInWorker.asked).toEqual(['hang']);
  await act(() => vi.advanceTimersByTimeAsync(1));
  expect(StandInWorker.ended).toBe(1);
  expect(screen.getByText('hang').closest('pre')).not.toBeNull();
  expect(screen.getByText('next').closest('svg')).not.toBeNull();

  // No time passes after this call, so the second picture must come from the cache during the
  // first render.
  draw('next');
  expect(screen.getAllByText('next')).toHaveLength(2);
  expect(StandInWorker.asked).toEqual(['hang', 'next']);
});

it('keeps the enlarged diagram open when the theme changes, and renders it in the new colors', async () => {
  render(
    <ThemeRoot>
      <PlatformProvider>
        <MermaidDiagram code="open">Source</MermaidDiagram>
        <DarkButton />
      </PlatformProvider>
    </ThemeRoot>,
  );
  await act(() => vi.advanceTimersByTimeAsync(1000));
  fireEvent.click(screen.getByRole('button', { name: 'Maximise' }));
  // The code stays the same, so the old picture stays mounted and keeps its open state until the
  // dark one replaces it.
  fireEvent.click(screen.getByText('Dark'));
  await act(() => vi.advanceTimersByTimeAsync(1000));
  const text = screen.getByRole('dialog').querySelector('svg text');
  expect(text?.getAttribute('fill')).toBe('dark');
});

it('reserves the height of a diagram until the diagram is rendered, even after a restart', async () => {
  // The height of the source block becomes the minimum height of the figure, hence 70px below.
  const height = vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(70);
  const source = (code: string | null) => (
    <ThemeRoot>
      <PlatformProvider>
        <MermaidDiagram code={code}>
          <p className="markdown-code-block">Source</p>
        </MermaidDiagram>
      </PlatformProvider>
    </ThemeRoot>
  );
  const { rerender, container } = render(source(null));
  // Space is reserved only for a size known at mount, when the code was still null, so the source
  // stays visible here.
  rerender(source('chart'));
  screen.getByText('Source');
  expect(container.querySelector('figure')).toBeNull();
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(screen.getByText('chart').closest('figure')?.style.minHeight).toBe('70px');
  expect(screen.queryByText('Source')).toBeNull();
  height.mockRestore();

  // A fresh copy of the module has no sizes in memory and must read them from localStorage, as
  // after a restart.
  vi.resetModules();
  const { findDiagramSize } = await import('./diagram-sizes');
  expect(findDiagramSize('chart')).toEqual({ width: 10, height: 10 });
  expect(findDiagramSize('another')).toBeUndefined();
});

it('rejects diagrams that are too long or have too many statements', () => {
  expect(withinDiagramLimits('x'.repeat(20_000))).toBe(true);
  expect(withinDiagramLimits('x'.repeat(20_001))).toBe(false);
  // A CRLF counts as one separator: 3 × 333 = 999 is below the limit of 1000, while 2 × 500 = 1000
  // below reaches it.
  expect(withinDiagramLimits('a;b\r\nc\n'.repeat(333))).toBe(true);
  expect(withinDiagramLimits(';\r\n'.repeat(500))).toBe(false);
});

it.each([
  '<svg><script>1</script></svg>',
  '<svg onload="a()"></svg>',
  '<svg><a xlink:href="data:text/html,x">x</a></svg>',
  '<svg><a href=" JavaScript :a()">x</a></svg>',
  '<svg></svg><p>x</p>',
  '<p>x</p>',
])('rejects the unsafe or invalid SVG %s', (text) => expect(parseSafeSvg(text)).toBeNull());

it('removes the oldest diagrams from the cache when all diagrams together exceed the size limit', () => {
  const cache = createDiagramCache(10);
  for (const key of ['a', 'b', 'c']) cache.set(key, '1234');
  // This value alone exceeds the limit of 10. It must not be kept, nor push out "b" and "c".
  cache.set('d', 'too long for it');
  expect(['a', 'b', 'c', 'd'].map((key) => cache.get(key))).toEqual([
    undefined,
    '1234',
    '1234',
    undefined,
  ]);
});
