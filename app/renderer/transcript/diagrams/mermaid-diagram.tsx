import { Maximize2 } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { IconButton, useTheme } from '../../kit';
import { DiagramPicture } from './diagram-picture';
import { DiagramPreviewDialog } from './diagram-preview-dialog';
import {
  type DiagramTheme,
  findDiagram,
  renderDiagram,
  withinDiagramLimits,
} from './render-diagram';
import './mermaid-diagram.css';

/** Undefined until the diagram is drawn, null when it can't be. */
function useRenderedDiagram(text: string, theme: DiagramTheme): string | null | undefined {
  const [rendered, setRendered] = useState<{ text: string; theme: string; svg: string | null }>();
  const svg = useMemo(() => {
    if (!withinDiagramLimits(text)) return null;
    const isCurrent = rendered?.text === text && rendered.theme === theme;
    return isCurrent ? rendered.svg : findDiagram(text, theme);
  }, [text, theme, rendered]);

  const isMissing = svg === undefined;
  useEffect(() => {
    if (!isMissing) return;
    const request = new AbortController();
    const { signal } = request;
    const render = async () => {
      const found = await renderDiagram(text, theme, signal);
      if (!signal.aborted) setRendered({ text, theme, svg: found });
    };
    void render();
    return () => request.abort();
  }, [text, theme, isMissing]);
  return svg;
}

/** A diagram as a picture, which opens large; where it can't be drawn, its source. */
export function MermaidDiagram({ code }: { code: string }) {
  const { resolvedTheme } = useTheme();
  const svg = useRenderedDiagram(code, resolvedTheme);
  const [opened, setOpened] = useState<string>();

  if (svg === null) {
    return (
      <div className="mermaid-diagram__fallback">
        <p className="mermaid-diagram__fallback-title">
          Diagram preview unavailable — showing Mermaid source
        </p>
        <pre className="mermaid-diagram__fallback-source">
          <code>{code}</code>
        </pre>
      </div>
    );
  }
  return (
    <figure className="mermaid-diagram" aria-label="Diagram">
      {svg && (
        <>
          <div className="mermaid-diagram__viewport">
            <DiagramPicture svg={svg} className="mermaid-diagram__canvas" />
          </div>
          <IconButton
            icon={Maximize2}
            title="Maximise"
            className="mermaid-diagram__expand"
            onClick={() => setOpened(svg)}
          />
          {/* Another theme or text is another picture. */}
          {opened === svg && (
            <DiagramPreviewDialog svg={svg} onClose={() => setOpened(undefined)} />
          )}
        </>
      )}
    </figure>
  );
}
