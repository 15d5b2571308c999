import { Maximize2 } from 'lucide-react';
import { type ReactNode, type RefObject, useContext, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { IconButton, useTheme } from '../../kit';
import { HoldReaderContext } from '../scrolling/hold-reader';
import { DiagramPicture } from './diagram-picture';
import { DiagramPreviewDialog } from './diagram-preview-dialog';
import { type DiagramSize, diagramSize, noteDiagramSize } from './diagram-sizes';
import { widthsOf } from './diagram-svg';
import {
  type DiagramTheme,
  findDiagram,
  renderDiagram,
  withinDiagramLimits,
} from './render-diagram';
import './mermaid-diagram.css';

const UNFOLDING_MS = 300;

interface Drawn {
  code: string;
  theme: DiagramTheme;
  /** Null where it can't be drawn. */
  svg: string | null;
  /** That of the source in whose place it came: nothing moves up. */
  leastHeight?: number;
}

function drawnBefore(code: string | null, theme: DiagramTheme): Drawn | null {
  const svg = code === null ? undefined : findDiagram(code, theme);
  return code === null || svg === undefined ? null : { code, theme, svg };
}

/** Null until the diagram is drawn. In another theme the picture stays until the next one is there. */
function useDrawnDiagram(code: string | null, place: RefObject<HTMLElement | null>) {
  const theme = useTheme().resolvedTheme;
  const holdReader = useContext(HoldReaderContext);
  const [latest, setLatest] = useState(() => drawnBefore(code, theme));
  const drawn = latest?.code === code ? latest : null;
  const isMissing = code !== null && drawn?.theme !== theme;
  useEffect(() => {
    if (!isMissing) return;
    const request = new AbortController();
    const { signal } = request;
    const draw = async () => {
      const svg = withinDiagramLimits(code) ? await renderDiagram(code, theme, signal) : null;
      const element = place.current;
      if (signal.aborted || !element) return;
      if (svg) noteDiagramSize(code, svg);
      const source = element.querySelector<HTMLElement>('.markdown-code-block');
      const leastHeight = source?.offsetHeight;
      const show = () => flushSync(() => setLatest({ code, theme, svg, leastHeight }));
      holdReader(element, show, UNFOLDING_MS);
    };
    void draw();
    return () => request.abort();
  }, [code, theme, isMissing, place, holdReader]);
  return drawn;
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
  // biome-ignore lint/a11y/useSemanticElements: it is no group of fields
  <div
    className="mermaid-diagram__viewport"
    role="group"
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
    tabIndex={0}
    aria-label="Diagram"
  >
    {children}
  </div>
);

const Room = ({ width, height }: DiagramSize) => (
  <Viewport>
    <div style={{ ...widthsOf(width), aspectRatio: `${width} / ${height}` }} />
  </Viewport>
);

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
  /** Null while more of it may come. */
  code: string | null;
  /** Its source, which stands there until it is drawn. */
  children: ReactNode;
}

/** A diagram as a picture, which opens large; where it can't be drawn, its source. */
export function MermaidDiagram({ code, children }: MermaidDiagramProps) {
  const place = useRef<HTMLDivElement>(null);
  const drawn = useDrawnDiagram(code, place);
  // What was drawn before the last start comes back into its old room.
  const [room] = useState(() => (code === null ? undefined : diagramSize(code)));
  return (
    <div ref={place}>
      {drawn?.svg === null && <Fallback code={drawn.code} />}
      {(drawn?.svg || (!drawn && room)) && (
        <figure className="mermaid-diagram" style={{ minHeight: drawn?.leastHeight }}>
          {drawn?.svg ? <Picture svg={drawn.svg} /> : room && <Room {...room} />}
        </figure>
      )}
      {!drawn && !room && children}
    </div>
  );
}
