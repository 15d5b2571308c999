import mermaid from 'mermaid';

/** Draws diagrams beside the page: a large one takes its time, and a hanging one can be ended. */

export interface DiagramRequest {
  id: string;
  text: string;
  theme: 'light' | 'dark';
}

/** First that it has begun, then how it ended. */
export type DiagramAnswer = { hasBegun: true } | { svg: string } | { error: string };

const WRAPPING_WIDTH = 200;

addEventListener('message', async ({ data }: MessageEvent<DiagramRequest>) => {
  postMessage({ hasBegun: true } satisfies DiagramAnswer);
  let answer: DiagramAnswer;
  try {
    mermaid.initialize({
      startOnLoad: false,
      theme: data.theme === 'dark' ? 'redux-dark-color' : 'redux-color',
      layout: 'dagre',
      flowchart: { curve: 'basis', wrappingWidth: WRAPPING_WIDTH },
      fontFamily: '-apple-system, BlinkMacSystemFont, "SF Pro Text", Inter, sans-serif',
      securityLevel: 'strict',
    });
    answer = { svg: (await mermaid.render(data.id, data.text)).svg };
  } catch (error) {
    answer = { error: error instanceof Error ? error.message : String(error) };
  }
  postMessage(answer);
});
