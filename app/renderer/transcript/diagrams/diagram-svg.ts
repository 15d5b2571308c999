import { layOutCardsInWorkflowDiagram } from './workflow-cards';

/**
 * Checks and prepares rendered diagrams. They can contain unsafe markup, because their source comes from a language
 * model.
 */

const ACTIVE_ELEMENTS = 'script, iframe, object, embed';
const SCRIPT_ADDRESS = /(?:java|vb)script\s*:/i;
const DATA_ADDRESS = /^\s*data\s*:/i;

function isActive({ name, value }: Attr): boolean {
  const isAddress = /(?:^|:)(?:href|src)$/i.test(name);
  return /^on/i.test(name) || SCRIPT_ADDRESS.test(value) || (isAddress && DATA_ADDRESS.test(value));
}

/** Parses an SVG without running or loading anything in it. Returns null if it contains active content. */
export function parseSafeSvg(svgText: string): SVGSVGElement | null {
  const { content } = Object.assign(document.createElement('template'), { innerHTML: svgText });
  const [svg, ...others] = content.children;
  if (!(svg instanceof SVGSVGElement) || others.length > 0) return null;
  const elements = [svg, ...svg.querySelectorAll('*')];
  const isUnsafe =
    svg.querySelector(ACTIVE_ELEMENTS) !== null ||
    elements.some((element) => [...element.attributes].some(isActive));
  return isUnsafe ? null : svg;
}

/** The types of diagrams that the renderer draws with an empty strip at the bottom, which is cut off. */
const TYPES_WITH_EMPTY_STRIP = ['sequence', 'pie'];
const EMPTY_STRIP_HEIGHT = 24;

export interface DiagramPicture {
  svg: SVGSVGElement;
  width: number;
  height: number;
}

/** The minimum scale of a diagram. Below it, the text would be too small to read. */
const MIN_SCALE = 0.8;

/**
 * Returns styles that fit a diagram into the available width, without enlarging it. If the diagram would become too
 * small to read, it keeps the minimum scale, and its container scrolls.
 */
export const getDiagramWidthStyles = (width: number) => ({
  width: '100%',
  minWidth: `${MIN_SCALE * width}px`,
  maxWidth: `${width}px`,
});

/**
 * Parses a rendered diagram, and adapts its size, accessibility and text layout to the chat. Returns null if the
 * diagram contains active content.
 */
export function parseDiagramSvg(svgText: string): DiagramPicture | null {
  const svg = parseSafeSvg(svgText);
  if (!svg) return null;
  const [x = 0, y = 0, width = 0, fullHeight = 0] = (svg.getAttribute('viewBox') ?? '')
    .split(/[\s,]+/)
    .map(Number);
  const hasEmptyStrip = TYPES_WITH_EMPTY_STRIP.includes(
    svg.getAttribute('aria-roledescription') ?? '',
  );
  const height = hasEmptyStrip ? fullHeight - EMPTY_STRIP_HEIGHT : fullHeight;
  svg.setAttribute('viewBox', `${x} ${y} ${width} ${height}`);
  svg.classList.add('mermaid-diagram__svg');
  // Makes the diagram's text accessible. Screen readers would skip the text of an SVG without this role or a title.
  if (!svg.querySelector('title')) svg.setAttribute('role', 'group');
  svg.removeAttribute('height');
  Object.assign(svg.style, getDiagramWidthStyles(width));
  layOutCardsInWorkflowDiagram(svg);
  return { svg, width, height };
}
