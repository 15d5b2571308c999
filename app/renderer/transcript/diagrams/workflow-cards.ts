/**
 * Arranges the texts on the cards of workflow diagrams: the status at the top, then a bold title and a description, all
 * aligned to the left. The diagram renderer can only center them.
 */

const SVG = 'http://www.w3.org/2000/svg';
const INSET = 14;
const CORNER = 6;
/** The distance between the baseline of a text and the bottom of its line. */
const BASELINE_OFFSET = 5;

type Part = 'status' | 'title' | 'description';

const LINE_HEIGHTS: Readonly<Record<Part, number>> = { status: 18, title: 18, description: 15 };

const isBold = (line: Element) => line.getAttribute('font-weight') === 'bold';

function classifyLines(lines: readonly Element[]): Part[] {
  const title = lines.findIndex(isBold);
  return lines.map((line, index) => {
    if (isBold(line)) return 'title';
    return index < title ? 'status' : 'description';
  });
}

function createStrip(left: number, top: number, width: number, height: number): SVGPathElement {
  const path = document.createElementNS(SVG, 'path');
  const inner = width - 2 * CORNER;
  path.setAttribute(
    'd',
    `M${left} ${top + height}v${CORNER - height}a${CORNER} ${CORNER} 0 0 1 ${CORNER} ${-CORNER}` +
      `h${inner}a${CORNER} ${CORNER} 0 0 1 ${CORNER} ${CORNER}v${height - CORNER}z`,
  );
  path.setAttribute('class', 'workflow-card__strip');
  return path;
}

/**
 * Aligns the texts on a card to the left, one below the other. If the card has a status, puts a colored strip behind
 * the status.
 */
function layOutCard(card: Element): void {
  const box = card.querySelector(':scope > rect');
  const label = card.querySelector(':scope > text');
  if (!box || !label) return;
  const readNumber = (attribute: string) => Number(box.getAttribute(attribute));
  const left = readNumber('x');
  const top = readNumber('y');
  const width = readNumber('width');
  const height = readNumber('height');

  const lines = [...label.querySelectorAll(':scope > tspan')];
  const parts = classifyLines(lines);
  const countLines = (part: Part) => parts.filter((linePart) => linePart === part).length;
  const stripHeight = countLines('status') * LINE_HEIGHTS.status;
  const bodyHeight =
    countLines('title') * LINE_HEIGHTS.title + countLines('description') * LINE_HEIGHTS.description;
  // The title and the description are centered vertically below the status.
  const bodyTop = top + stripHeight + (height - stripHeight - bodyHeight) / 2;
  const firstBodyLine = parts.findIndex((part) => part !== 'status');

  box.setAttribute('rx', String(CORNER));
  if (stripHeight > 0) label.before(createStrip(left, top, width, stripHeight));
  label.setAttribute('text-anchor', 'start');
  let lineBottom = top;
  lines.forEach((line, index) => {
    const part = parts[index] ?? 'title';
    if (index === firstBodyLine) lineBottom = bodyTop;
    lineBottom += LINE_HEIGHTS[part];
    line.setAttribute('x', String(left + INSET));
    line.setAttribute('y', String(lineBottom - BASELINE_OFFSET));
    line.setAttribute('class', `workflow-card__${part}`);
  });
}

export function layOutCardsInWorkflowDiagram(diagramSvg: SVGSVGElement): void {
  for (const card of diagramSvg.querySelectorAll('.node.workflow-card')) layOutCard(card);
}
