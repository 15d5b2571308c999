import { whenIdle } from '../../kit/idle-moments';
import {
  parseStoredList,
  readStored,
  windowStorage,
  writeStored,
} from '../../services/navigation/window-storage';
import { drawDiagram } from './diagram-svg';

const KEY = 'vostrel.diagramSizes.v1';
const MOST_KEPT = 500;

export interface DiagramSize {
  width: number;
  height: number;
}

let sizes: Map<string, DiagramSize> | undefined;

function knownSizes(): Map<string, DiagramSize> {
  const stored = () => parseStoredList(readStored(windowStorage('localStorage'), KEY));
  sizes ??= new Map(stored() as [string, DiagramSize][]);
  return sizes;
}

/** Tells diagrams apart, and nothing of what they say. */
function keyOf(text: string): string {
  let sum = 0;
  for (let index = 0; index < text.length; index++) {
    sum = (Math.imul(sum, 31) + text.charCodeAt(index)) | 0;
  }
  return `${text.length}:${sum}`;
}

/** How large a diagram was drawn, also before the last start: it has its room before it is there again. */
export const diagramSize = (text: string): DiagramSize | undefined => knownSizes().get(keyOf(text));

export function noteDiagramSize(text: string, svg: string): void {
  whenIdle(() => {
    const drawn = drawDiagram(svg);
    if (!drawn) return;
    const known = knownSizes();
    known.delete(keyOf(text));
    known.set(keyOf(text), { width: drawn.width, height: drawn.height });
    const latest = [...known].slice(-MOST_KEPT);
    writeStored(windowStorage('localStorage'), KEY, JSON.stringify(latest));
  });
}
