import mermaid from 'mermaid';

/**
 * Renders diagrams in a worker, so that a large diagram doesn't block the window, and rendering can be terminated if it
 * takes too long.
 */

export interface DiagramRequest {
  id: string;
  text: string;
  theme: 'light' | 'dark';
}

/** A message from the worker: first that rendering has started, and later the result. */
export type DiagramResponse = { hasBegun: true } | { svg: string } | { error: string };

const WRAPPING_WIDTH = 200;

addEventListener('message', async ({ data }: MessageEvent<DiagramRequest>) => {
  postMessage({ hasBegun: true } satisfies DiagramResponse);
  let response: DiagramResponse;
  try {
    mermaid.initialize({
      startOnLoad: false,
      theme: data.theme === 'dark' ? 'redux-dark-color' : 'redux-color',
      layout: 'dagre',
      flowchart: { curve: 'basis', wrappingWidth: WRAPPING_WIDTH },
      fontFamily: '-apple-system, BlinkMacSystemFont, "SF Pro Text", Inter, sans-serif',
      securityLevel: 'strict',
    });
    const { svg } = await mermaid.render(data.id, data.text);
    response = { svg };
  } catch (error) {
    response = { error: error instanceof Error ? error.message : String(error) };
  }
  postMessage(response);
});
