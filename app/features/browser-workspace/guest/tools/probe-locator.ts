import { getErrorMessage } from '../../../../../base/common/message-of';
import type { LocatorProbe, ProbedElement, ProbeRequest } from '../../contract/page-tools';
import { blockNextClickOnOtherElements } from './click-guard';
import { findClickPoint, getCenter, isLargerThanView } from './click-point';
import { getPageAutomationEngine } from './engine';
import { prepareForTyping } from './entered-words';
import {
  getLabels,
  isCodeEditor,
  isDateTimeColorOrRangeInput,
  isEditable,
  isField,
  selectContent,
} from './fields';
import { blurFocusedField } from './focused-field';
import { getRenderedParent } from './page-tree';
import { type FoundElements, findElements } from './remembered-elements';
import { rememberUse } from './row-items';
import { Visibility } from './visibility';

/** The maximum time to wait for animation frames. The browser may not render any for an invisible page. */
const MAX_FRAMES_MS = 150;

const twoFrames = () =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => requestAnimationFrame(() => resolve()));
    setTimeout(resolve, MAX_FRAMES_MS);
  });

/** Returns whether an element has an endless animation. It is then useless to wait until the element stops moving. */
function movesForever(element: Element): boolean {
  for (let each: Element | null = element; each; each = getRenderedParent(each)) {
    const animations = each.getAnimations();
    if (animations.some(({ effect }) => effect?.getComputedTiming().endTime === Infinity))
      return true;
  }
  return false;
}

async function isMoving(element: Element): Promise<boolean> {
  const before = getCenter(element);
  await twoFrames();
  const after = getCenter(element);
  const isElsewhere = before.x !== after.x || before.y !== after.y;
  return isElsewhere && !movesForever(element);
}

/**
 * Returns an element's state and click point. If a click would reach the element, also does what `flags` requests, such
 * as focusing the element or blocking clicks on other elements.
 */
function inspectAndPrepare(element: Element, flags: Partial<ProbeRequest> = {}): ProbedElement {
  const visibility = new Visibility();
  // If no click can reach the element, this is a text with the reason.
  const clickPoint = findClickPoint(element, visibility);
  const isUnreachable = typeof clickPoint === 'string';
  const visible = visibility.visibleElement(element);
  // Agents can click a hidden field, such as a styled checkbox, through its visible label.
  const hasVisibleLabel = () =>
    isField(element) && getLabels(element).some((label) => visibility.visibleElement(label));
  const { x, y } = isUnreachable ? getCenter(element) : clickPoint;
  // While the user annotates the page, the overlay receives all clicks, so the element can't be clicked.
  const isUserAnnotating = globalThis.__vostrelIsMarking?.() ?? false;
  const described: ProbedElement = {
    visible,
    offered: visible || hasVisibleLabel(),
    enabled: getPageAutomationEngine().elementState(element, 'enabled').matches,
    editable: isEditable(element),
    nativeSelect: element instanceof HTMLSelectElement,
    takesWholeValue: isDateTimeColorOrRangeInput(element),
    codeEditor: isCodeEditor(element),
    obstacle: isUserAnnotating
      ? 'The user is annotating the page.'
      : isUnreachable
        ? clickPoint
        : '',
    x,
    y,
  };
  if (isUnreachable || isUserAnnotating) return described;
  if (flags.guardsPress) blockNextClickOnOtherElements(clickPoint.receiver);
  const isReady = described.offered && described.enabled;
  if (isReady && (flags.guardsPress || flags.focus)) rememberUse(element);
  if (flags.focus && isReady && element instanceof HTMLElement) {
    element.focus({ preventScroll: isLargerThanView(element) });
    if (flags.selectContent && described.editable) {
      prepareForTyping(element);
      selectContent(element);
    }
  }
  return described;
}

/** Finds the element of a locator, and checks whether a click would reach it. */
export async function probeLocator(request: ProbeRequest): Promise<LocatorProbe> {
  let found: FoundElements;
  try {
    found = findElements(request);
  } catch (error) {
    const reason = getErrorMessage(error) || 'Invalid locator.';
    return { matchCount: 0, selected: null, lost: '', error: reason };
  }
  const { matches, element, lost } = found;
  const visibility = new Visibility();
  const visibleCount = matches.filter((each) => visibility.visibleElement(each)).length;
  const probe = { matchCount: matches.length, visibleCount, lost, error: '' };
  if (!element) return { ...probe, selected: null };

  const isDisabled = () => !getPageAutomationEngine().elementState(element, 'enabled').matches;
  // Some forms enable a button only after the edited field has lost the focus.
  if (request.leavesField && isDisabled()) blurFocusedField();
  // Giving the focus to a long list must not scroll to its middle, because this would undo the effect of an earlier
  // "Page Down".
  const mustNotScroll = request.focus && !request.selectContent && isLargerThanView(element);
  // Scrolls only if necessary, because some pages scroll back at once, so that the element would never stop moving.
  const isUnreachable = () => typeof findClickPoint(element, visibility) === 'string';
  if (request.scrollIntoView && !mustNotScroll && isUnreachable()) {
    element.scrollIntoView({ behavior: 'instant', block: 'center', inline: 'center' });
  }
  if (request.watchesPlace && (await isMoving(element))) {
    return {
      ...probe,
      selected: { ...inspectAndPrepare(element), obstacle: 'The element has not stopped moving.' },
    };
  }
  return { ...probe, selected: inspectAndPrepare(element, request) };
}
