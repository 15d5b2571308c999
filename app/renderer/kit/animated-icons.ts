/*
 * Defines icons as Lucide glyphs with lists of motions, which createAnimatedIcon turns into
 * components. `part` is the index of a child element in the glyph's SVG, and a motion without it
 * moves the whole icon. The indexes therefore depend on the order of the shapes in Lucide's
 * glyphs: an index that doesn't exist is skipped without an error, and a wrong one animates
 * another shape.
 */
import {
  ArrowUp,
  ArrowUpRight,
  Bell,
  CloudUpload,
  Copy,
  FileDiff,
  FileText,
  Folder,
  GitCompare,
  Globe,
  Lightbulb,
  ListChecks,
  Plus,
  Search,
  ShieldUser,
  Sparkles,
} from 'lucide-react';
import { createAnimatedIcon } from './animated-icon';

/** Creates keyframes that go through the given transforms and then back to the start. */
const moveAndReturn = (...transforms: string[]): Keyframe[] =>
  ['none', ...transforms, 'none'].map((transform) => ({ transform }));

/**
 * The part is invisible at 30 % of the progress, so it disappears faster than it returns.
 */
const blink: Keyframe[] = [{ opacity: 1 }, { opacity: 0, offset: 0.3 }, { opacity: 1 }];
/**
 * The angles get smaller like those of a bell coming to rest. The origin makes the icon swing from
 * its upper edge instead of turning around its center.
 */
const swing = moveAndReturn('rotate(-12deg)', 'rotate(10deg)', 'rotate(-6deg)', 'rotate(3deg)').map(
  (frame) => ({ ...frame, transformOrigin: 'top' }),
);

/**
 * Part 3 starts 160 ms after parts 1 and 2 and ends last, at 760 ms.
 */
export const SparklesIcon = createAnimatedIcon(Sparkles, [
  { part: 0, frames: moveAndReturn('scale(0.82) rotate(-8deg)', 'scale(1.06)'), ms: 700 },
  { part: 1, frames: blink, ms: 500, delayMs: 100 },
  { part: 2, frames: blink, ms: 500, delayMs: 100 },
  { part: 3, frames: blink, ms: 500, delayMs: 260 },
]);
export const ShieldUserIcon = createAnimatedIcon(ShieldUser, [
  { part: 1, frames: moveAndReturn('translateY(1.5px)'), ms: 500 },
  { part: 2, frames: moveAndReturn('translateY(-1.5px)'), ms: 500 },
]);
export const SearchIcon = createAnimatedIcon(Search, [
  {
    frames: moveAndReturn('translate(8%, -8%)', 'translate(-8%, -6%)', 'translate(-4%, 4%)'),
    ms: 900,
  },
]);
/**
 * Needs no way back, because a plus sign looks the same after half a turn.
 */
export const PlusIcon = createAnimatedIcon(Plus, [
  { frames: [{ transform: 'none' }, { transform: 'rotate(180deg)' }], ms: 600 },
]);
/**
 * Part 3 starts at 300 ms, shortly before part 4 is complete at 350 ms. Until then it stays
 * undrawn, because createAnimatedIcon fills backwards.
 */
export const ListChecksIcon = createAnimatedIcon(ListChecks, [
  { part: 4, frames: 'draw', ms: 350 },
  { part: 3, frames: 'draw', ms: 350, delayMs: 300 },
]);
export const LightbulbIcon = createAnimatedIcon(Lightbulb, [
  { part: 0, frames: moveAndReturn('scale(1.08)', 'scale(0.97)'), ms: 600 },
  { part: 1, frames: blink, ms: 600 },
  { part: 2, frames: blink, ms: 600, delayMs: 80 },
]);
export const GlobeIcon = createAnimatedIcon(Globe, [
  { part: 1, frames: moveAndReturn('scaleX(0.1)', 'scaleX(1)', 'scaleX(0.1)'), ms: 1100 },
]);
export const GitCompareIcon = createAnimatedIcon(GitCompare, [
  { part: 2, frames: 'draw', ms: 500 },
  { part: 3, frames: 'draw', ms: 500 },
]);
export const FolderIcon = createAnimatedIcon(Folder, [
  { frames: moveAndReturn('translateY(-6%) rotate(-4deg)', 'translateY(2%)'), ms: 550 },
]);
export const FileDiffIcon = createAnimatedIcon(FileDiff, [
  { part: 1, frames: 'draw', ms: 320 },
  { part: 2, frames: 'draw', ms: 320 },
  { part: 3, frames: 'draw', ms: 320, delayMs: 200 },
]);
export const FileTextIcon = createAnimatedIcon(FileText, [
  { part: 2, frames: 'draw', ms: 260 },
  { part: 3, frames: 'draw', ms: 320, delayMs: 160 },
  { part: 4, frames: 'draw', ms: 320, delayMs: 320 },
]);
export const CopyIcon = createAnimatedIcon(Copy, [
  { part: 0, frames: moveAndReturn('translate(-3px, -3px)'), ms: 550 },
  { part: 1, frames: moveAndReturn('translate(2px, 2px)'), ms: 550 },
]);
/**
 * Parts 0 and 2 need the same frames and duration to move as one shape, while part 1 rests.
 */
export const CloudUploadIcon = createAnimatedIcon(CloudUpload, [
  { part: 0, frames: moveAndReturn('translateY(-3px)', 'translateY(1px)'), ms: 650 },
  { part: 2, frames: moveAndReturn('translateY(-3px)', 'translateY(1px)'), ms: 650 },
]);
export const BellIcon = createAnimatedIcon(Bell, [{ frames: swing, ms: 900 }]);
/**
 * Percentages refer to the icon's own size: at 16 pixels, -16 % is about 2.6 pixels upwards.
 */
export const ArrowUpIcon = createAnimatedIcon(ArrowUp, [
  { frames: moveAndReturn('translateY(-16%)', 'translateY(4%)'), ms: 550 },
]);
export const ArrowUpRightIcon = createAnimatedIcon(ArrowUpRight, [
  { frames: moveAndReturn('translate(12%, -12%)', 'translate(-3%, 3%)'), ms: 550 },
]);
