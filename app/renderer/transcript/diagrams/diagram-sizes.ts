import { runWhenIdle } from '../../kit/run-when-idle';
import {
  getWindowStorage,
  parseStoredList,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';
import { parseDiagramSvg } from './diagram-svg';

const KEY = 'vostrel.diagramSizes.v1';
const MOST_KEPT = 500;

export interface DiagramSize {
  width: number;
  height: number;
}

let sizes: Map<string, DiagramSize> | undefined;

function knownSizes(): Map<string, DiagramSize> {
  const stored = () => parseStoredList(readStoredText(getWindowStorage('localStorage'), KEY));
  sizes ??= new Map(stored() as [string, DiagramSize][]);
  return sizes;
}

/** Returns a hash that identifies a diagram without storing its text. */
function keyOf(text: string): string {
  let sum = 0;
  for (let index = 0; index < text.length; index++) {
    sum = (Math.imul(sum, 31) + text.charCodeAt(index)) | 0;
  }
  return `${text.length}:${sum}`;
}

/**
 * Returns the size that a diagram had when it was last rendered, even before a restart. The chat reserves this space
 * until the diagram is rendered again.
 */
export const findDiagramSize = (source: string): DiagramSize | undefined =>
  knownSizes().get(keyOf(source));

export function storeDiagramSize(source: string, svg: string): void {
  runWhenIdle(() => {
    const picture = parseDiagramSvg(svg);
    if (!picture) return;
    const storedSizes = knownSizes();
    storedSizes.delete(keyOf(source));
    storedSizes.set(keyOf(source), { width: picture.width, height: picture.height });
    const latestSizes = [...storedSizes].slice(-MOST_KEPT);
    writeStoredText(getWindowStorage('localStorage'), KEY, JSON.stringify(latestSizes));
  });
}
