import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ThemeRoot, useTheme } from '../../kit';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { createDiagramCache } from './diagram-cache';
import { readDiagramSvg } from './diagram-svg';
import type { DiagramAnswer, DiagramRequest } from './diagram-worker';
import { MermaidDiagram } from './mermaid-diagram';
import { withinDiagramLimits } from './render-diagram';

/** Answers by the request's text; never to "hang". */
class StandInWorker {
  static asked: string[] = [];
  static ended = 0;
  onmessage?: (event: { data: DiagramAnswer }) => void;
  postMessage({ text, theme }: DiagramRequest) {
    StandInWorker.asked.push(text);
    queueMicrotask(() => this.onmessage?.({ data: { hasBegun: true } }));
    if (text === 'hang') return;
    const svg = `<svg viewBox="0 0 10 10"><text fill="${theme}">${text}</text></svg>`;
    queueMicrotask(() => this.onmessage?.({ data: { svg } }));
  }
  terminate() {
    StandInWorker.ended++;
  }
}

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
  // What waits for an idle moment would wait for ever.
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('ends a diagram that hangs, shows its source, and goes on with the next one', async () => {
  draw('hang', 'next');
  await act(() => vi.advanceTimersByTimeAsync(9999));
  expect(StandInWorker.asked).toEqual(['hang']);
  await act(() => vi.advanceTimersByTimeAsync(1));
  expect(StandInWorker.ended).toBe(1);
  expect(screen.getByText('hang').closest('pre')).not.toBeNull();
  expect(screen.getByText('next').closest('svg')).not.toBeNull();

  // Drawn before, it needs no worker.
  draw('next');
  expect(screen.getAllByText('next')).toHaveLength(2);
  expect(StandInWorker.asked).toEqual(['hang', 'next']);
});

it('stays open in another theme, and takes its colours', async () => {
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
  fireEvent.click(screen.getByText('Dark'));
  await act(() => vi.advanceTimersByTimeAsync(1000));
  const text = screen.getByRole('dialog').querySelector('svg text');
  expect(text?.getAttribute('fill')).toBe('dark');
});

it('shows its source until it is drawn, and nothing moves up then or after the next start', async () => {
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
  rerender(source('chart'));
  screen.getByText('Source');
  expect(container.querySelector('figure')).toBeNull();
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(screen.getByText('chart').closest('figure')?.style.minHeight).toBe('70px');
  expect(screen.queryByText('Source')).toBeNull();
  height.mockRestore();

  vi.resetModules();
  const { diagramSize } = await import('./diagram-sizes');
  expect(diagramSize('chart')).toEqual({ width: 10, height: 10 });
  expect(diagramSize('another')).toBeUndefined();
});

it('does not draw what is too large', () => {
  expect(withinDiagramLimits('x'.repeat(20_000))).toBe(true);
  expect(withinDiagramLimits('x'.repeat(20_001))).toBe(false);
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
])('refuses %s', (text) => expect(readDiagramSvg(text)).toBeNull());

it('keeps as many finished diagrams as fit', () => {
  const cache = createDiagramCache(10);
  for (const key of ['a', 'b', 'c']) cache.set(key, '1234');
  cache.set('d', 'too long for it');
  expect(['a', 'b', 'c', 'd'].map((key) => cache.get(key))).toEqual([
    undefined,
    '1234',
    '1234',
    undefined,
  ]);
});
