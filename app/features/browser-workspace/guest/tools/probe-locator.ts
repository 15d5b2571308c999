import { messageOf } from '../../../../../base/common/message-of';
import type { LocatorProbe, ProbedElement, ProbeRequest } from '../../contract/page-tools';
import { engine, findAll, pick } from './engine';
import { isEditable, selectContent, takesWholeValue } from './fields';
import { Visibility } from './visibility';

const centreOf = ({ left, top, width, height }: DOMRect) => ({
  x: Math.round(left + width / 2),
  y: Math.round(top + height / 2),
});

const isInView = ({ x, y }: { x: number; y: number }) =>
  x >= 0 && y >= 0 && x < innerWidth && y < innerHeight;

function describe(element: Element, visibility: Visibility): ProbedElement {
  const centre = centreOf(element.getBoundingClientRect());
  // The centre of a link that goes on in the next line may lie beside both its parts.
  const places = [centre, ...[...element.getClientRects()].map(centreOf).filter(isInView)];
  const hit = places.find((place) => engine().expectHitTarget(place, element) === 'done');
  return {
    visible: visibility.visibleElement(element),
    enabled: engine().elementState(element, 'enabled').matches,
    editable: isEditable(element),
    nativeSelect: element instanceof HTMLSelectElement,
    takesWholeValue: takesWholeValue(element),
    // While the user marks the page, every press is theirs.
    hitTarget: hit !== undefined && !globalThis.__vostrelIsMarking?.(),
    ...(hit ?? centre),
  };
}

/** What a locator finds, and whether a press would reach it. */
export function probeLocator(request: ProbeRequest): LocatorProbe {
  let found: Element[];
  try {
    found = findAll(request.selector);
  } catch (error) {
    return { matchCount: 0, selected: null, error: messageOf(error) || 'Invalid locator.' };
  }
  const visibility = new Visibility();
  const matchCount = found.length;
  const visibleCount = found.filter((element) => visibility.visibleElement(element)).length;
  const element = pick(found, request);
  if (!element) return { matchCount, visibleCount, selected: null, error: '' };

  if (request.scrollIntoView) {
    element.scrollIntoView({ behavior: 'instant', block: 'center', inline: 'center' });
  }
  const selected = describe(element, visibility);
  const { visible, enabled, hitTarget, editable } = selected;
  if (request.focus && visible && enabled && hitTarget && element instanceof HTMLElement) {
    element.focus();
    if (request.selectContent && editable) selectContent(element);
  }
  return { matchCount, visibleCount, selected, error: '' };
}
