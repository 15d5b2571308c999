/**
 * Arranges the texts on the cards of workflow diagrams: the status at the top, then a bold title and a description, all
 * aligned to the left. The diagram renderer can only center them.
 */

const SVG = 'http://www.w3.org/2000/svg';
const INSET = 14;
const STRIP = 18;
const TITLE = 18;
const DESCRIPTION = 15;
const CORNER = 6;

type Part = 'status' | 'title' | 'description';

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

function layOutCard(card: Element): void {
  const box = card.querySelector(':scope > rect');
  const label = card.querySelector(':scope > text');
  if (!box || !label) return;
  const [left, top, width, height] = ['x', 'y', 'width', 'height'].map((name) =>
    Number(box.getAttribute(name)),
  ) as [number, number, number, number];
  const lines = [...label.querySelectorAll(':scope > tspan')];
  const parts = classifyLines(lines);
  const count = (part: Part) => parts.filter((other) => other === part).length;
  const stripHeight = count('status') * STRIP;
  const bodyHeight = count('title') * TITLE + count('description') * DESCRIPTION;

  box.setAttribute('rx', String(CORNER));
  if (stripHeight > 0) label.before(createStrip(left, top, width, stripHeight));
  label.setAttribute('text-anchor', 'start');
  let bottom = top;
  let isInBody = false;
  lines.forEach((line, index) => {
    const part = parts[index] ?? 'title';
    if (part !== 'status' && !isInBody) {
      isInBody = true;
      bottom = top + stripHeight + (height - stripHeight - bodyHeight) / 2;
    }
    bottom += { status: STRIP, title: TITLE, description: DESCRIPTION }[part];
    line.setAttribute('x', String(left + INSET));
    line.setAttribute('y', String(bottom - 5));
    line.setAttribute('class', `workflow-card__${part}`);
  });
}

export function layOutWorkflowCards(diagram: SVGSVGElement): void {
  for (const card of diagram.querySelectorAll('.node.workflow-card')) layOutCard(card);
}
