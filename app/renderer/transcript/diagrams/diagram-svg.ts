import { layOutCards } from './workflow-cards';

/** What a diagram may show: text from a language model went into it. */

const ACTIVE_ELEMENTS = 'script, iframe, object, embed';
const SCRIPT_ADDRESS = /(?:java|vb)script\s*:/i;
const DATA_ADDRESS = /^\s*data\s*:/i;

function isActive({ name, value }: Attr): boolean {
  const isAddress = /(?:^|:)(?:href|src)$/i.test(name);
  return /^on/i.test(name) || SCRIPT_ADDRESS.test(value) || (isAddress && DATA_ADDRESS.test(value));
}

/** The picture, read where nothing in it can run or load; null for one with active content. */
export function readDiagramSvg(text: string): SVGSVGElement | null {
  const { content } = Object.assign(document.createElement('template'), { innerHTML: text });
  const [svg, ...others] = content.children;
  if (!(svg instanceof SVGSVGElement) || others.length > 0) return null;
  const elements = [svg, ...svg.querySelectorAll('*')];
  const isUnsafe =
    svg.querySelector(ACTIVE_ELEMENTS) !== null ||
    elements.some((element) => [...element.attributes].some(isActive));
  return isUnsafe ? null : svg;
}

/** Kinds below which the renderer leaves a wide strip empty, and how much of it is too much. */
const LOW_KINDS = ['sequence', 'pie'];
const EMPTY_BELOW = 24;

export interface DiagramPicture {
  svg: SVGSVGElement;
  width: number;
  height: number;
}

/** Below this share of its own width the words of a diagram are too small to be read. */
const LEAST_SHARE = 0.8;

/** As wide as there is room, but never wider than it was drawn; its frame scrolls what is too wide. */
export const widthsOf = (width: number) => ({
  width: '100%',
  minWidth: `${LEAST_SHARE * width}px`,
  maxWidth: `${width}px`,
});

export function drawDiagram(text: string): DiagramPicture | null {
  const svg = readDiagramSvg(text);
  if (!svg) return null;
  const [x = 0, y = 0, width = 0, drawn = 0] = (svg.getAttribute('viewBox') ?? '')
    .split(/[\s,]+/)
    .map(Number);
  const isLow = LOW_KINDS.includes(svg.getAttribute('aria-roledescription') ?? '');
  const height = isLow ? drawn - EMPTY_BELOW : drawn;
  svg.setAttribute('viewBox', `${x} ${y} ${width} ${height}`);
  svg.classList.add('mermaid-diagram__svg');
  // As a picture without a name it would tell people who can't see it nothing; its words do.
  if (!svg.querySelector('title')) svg.setAttribute('role', 'group');
  svg.removeAttribute('height');
  Object.assign(svg.style, widthsOf(width));
  layOutCards(svg);
  return { svg, width, height };
}
