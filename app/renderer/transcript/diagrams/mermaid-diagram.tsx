import { Maximize2 } from 'lucide-react';
import { type ReactNode, type RefObject, useContext, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { IconButton, useTheme } from '../../kit';
import { KeepReadingPositionContext } from '../scrolling/keep-reading-position';
import { DiagramPicture } from './diagram-picture';
import { DiagramPreviewDialog } from './diagram-preview-dialog';
import { type DiagramSize, findDiagramSize, storeDiagramSize } from './diagram-sizes';
import { getDiagramWidthStyles } from './diagram-svg';
import {
  type DiagramTheme,
  findCachedDiagram,
  renderDiagram,
  withinDiagramLimits,
} from './render-diagram';
import './mermaid-diagram.css';

const UNFOLDING_MS = 300;

interface RenderedDiagram {
  code: string;
  theme: DiagramTheme;
  /** The rendered diagram, or null if it can't be rendered. */
  svg: string | null;
  /**
   * The minimum height of the diagram. It equals the height of the source text that is shown first. Otherwise, the
   * content below would move up when a smaller diagram replaces the source text.
   */
  leastHeight?: number;
}

function findRendered(code: string | null, theme: DiagramTheme): RenderedDiagram | null {
  const svg = code === null ? undefined : findCachedDiagram(code, theme);
  return code === null || svg === undefined ? null : { code, theme, svg };
}

/**
 * Renders a diagram from its source. Returns null until the picture is ready. After a change of the theme, returns the
 * old picture until the new one is ready.
 */
function useDrawnDiagram(code: string | null, container: RefObject<HTMLElement | null>) {
  const theme = useTheme().resolvedTheme;
  const keepReadingPosition = useContext(KeepReadingPositionContext);
  const [latest, setLatest] = useState(() => findRendered(code, theme));
  const currentDiagram = latest?.code === code ? latest : null;
  const isMissing = code !== null && currentDiagram?.theme !== theme;
  useEffect(() => {
    if (!isMissing) return;
    const request = new AbortController();
    const { signal } = request;
    const draw = async () => {
      // Null if the diagram is too large or can't be rendered. Its source is shown then.
      const svg = withinDiagramLimits(code) ? await renderDiagram(code, theme, signal) : null;
      const element = container.current;
      if (signal.aborted || !element) return;
      if (svg) storeDiagramSize(code, svg);
      // The diagram gets at least the height of its source, so that the text below doesn't move up.
      const shownSource = element.querySelector<HTMLElement>('.markdown-code-block');
      const leastHeight = shownSource?.offsetHeight;
      const showDiagram = () => flushSync(() => setLatest({ code, theme, svg, leastHeight }));
      keepReadingPosition(element, showDiagram, UNFOLDING_MS);
    };
    void draw();
    return () => request.abort();
  }, [code, theme, isMissing, container, keepReadingPosition]);
  return currentDiagram;
}

const Fallback = ({ code }: { code: string }) => (
  <div className="mermaid-diagram__fallback">
    <p className="mermaid-diagram__fallback-title">
      Diagram preview unavailable — showing Mermaid source
    </p>
    <pre className="mermaid-diagram__fallback-source">
      <code>{code}</code>
    </pre>
  </div>
);

const Viewport = ({ children }: { children: ReactNode }) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset would be wrong here, as there are no form fields
  <div
    className="mermaid-diagram__viewport"
    role="group"
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the diagram can be scrolled with the keyboard
    tabIndex={0}
    aria-label="Diagram"
  >
    {children}
  </div>
);

const Placeholder = ({ width, height }: DiagramSize) => (
  <Viewport>
    <div style={{ ...getDiagramWidthStyles(width), aspectRatio: `${width} / ${height}` }} />
  </Viewport>
);

/** Shows a rendered diagram with a button that enlarges it. */
function Picture({ svg }: { svg: string }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Viewport>
        <DiagramPicture svg={svg} className="mermaid-diagram__canvas" />
      </Viewport>
      <IconButton
        icon={Maximize2}
        title="Maximise"
        className="mermaid-diagram__expand"
        onClick={() => setOpen(true)}
      />
      {isOpen && <DiagramPreviewDialog svg={svg} onClose={() => setOpen(false)} />}
    </>
  );
}

interface MermaidDiagramProps {
  /** The source of the diagram. Null until it is complete. */
  code: string | null;
  /** The source, which is shown until the diagram is rendered. */
  children: ReactNode;
}

/** Shows a diagram as a picture that can be enlarged, or its source if the diagram can't be rendered. */
export function MermaidDiagram({ code, children }: MermaidDiagramProps) {
  const container = useRef<HTMLDivElement>(null);
  // Null until the diagram has been rendered. If that fails, `diagram.svg` is null.
  const diagram = useDrawnDiagram(code, container);
  // If the diagram was rendered before the last restart, reserves space for it.
  const [reservedSize] = useState(() => (code === null ? undefined : findDiagramSize(code)));
  const placeholder = !diagram && reservedSize ? <Placeholder {...reservedSize} /> : null;
  const picture = diagram?.svg ? <Picture svg={diagram.svg} /> : placeholder;
  return (
    <div ref={container}>
      {diagram?.svg === null && <Fallback code={diagram.code} />}
      {picture && (
        <figure className="mermaid-diagram" style={{ minHeight: diagram?.leastHeight }}>
          {picture}
        </figure>
      )}
      {!diagram && !reservedSize && children}
    </div>
  );
}
