/** The components that all screens share. `npm run kit` opens a page with samples. */
export type { AnimatedIconHandle, AnimatedIconProps } from './animated-icon';
export { useAnimatedIconHover } from './animated-icon-hover';
export * from './animated-icons';
export { AppChromeControls } from './app-chrome-controls';
export { AppLoader } from './app-loader';
export { AppModal } from './app-modal';
export { Avatar, AvatarFallback, AvatarImage, type AvatarProps } from './avatar';
export { Badge } from './badge';
export type { BannerAction } from './banner-action';
export {
  ClaudeLogo,
  GeminiLogo,
  GitHubLogo,
  GoogleLogo,
  OpenAILogo,
  OpenRouterLogo,
  ProviderLogo,
} from './brand-logos';
export { Button } from './button';
export { Card, CardContent, CardDescription, CardHeader, CardTitle } from './card';
export { classNames } from './class-names';
export { closeTabScopeOf, getTabInstanceId } from './close-tab-scope';
export { ConfirmDialog, splitAtFirstLineBreak } from './confirm-dialog';
export {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from './dialog';
export { DiffStat } from './diff-stat';
export { DisabledControlHint } from './disabled-control-hint';
export { DotMatrixSpinner } from './dot-matrix-spinner';
export {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from './dropdown-menu';
export { formatElapsed, useElapsedMilliseconds, useElapsedTime } from './elapsed-time';
export { EmptyState } from './empty-state';
export { ErrorBanner } from './error-banner';
export { Field } from './field';
export { GlideMenu } from './glide-menu';
export { HighlightedCode } from './highlighted-code';
export { Icon, type IconGlyph, iconSizes } from './icon';
export { IconButton } from './icon-button';
export { Input } from './input';
export { isModalOpen } from './is-modal-open';
export { prefersReducedMotion } from './media';
export { getToastOffset, keepToastsAbove, moveToastsAboveControls } from './message-corner';
export { useMotionPresence } from './motion-presence';
export { observeSize } from './observe-size';
export { OverflowTooltip } from './overflow-tooltip';
export { type PanelResize, usePanelResize } from './panel-resize';
export { PanelSkeleton } from './panel-skeleton';
export { PickerItem } from './picker-item';
export { PickerPanel } from './picker-panel';
export { PickerSearchField } from './picker-search-field';
export {
  Popover,
  PopoverAnchor,
  PopoverArrow,
  PopoverClose,
  PopoverContent,
  PopoverTrigger,
} from './popover';
export { ProgressBar } from './progress-bar';
export { RadioGroup, RadioGroupItem } from './radio-group';
export { RailListSection } from './rail-list-section';
export { RenameField, type RenameFieldProps } from './rename-field';
export { RightRailTabStrip } from './right-rail-tab-strip';
export {
  ScrollArea,
  ScrollAreaCorner,
  ScrollAreaScrollbar,
  ScrollAreaViewport,
} from './scroll-area';
export { SearchInput } from './search-input';
export { Separator } from './separator';
export { ShortcutTooltip } from './shortcut-tooltip';
export { showMessageIfSlow } from './show-message-if-slow';
export { Skeleton } from './skeleton';
export { Slider } from './slider';
export { Switch } from './switch';
export { TabIndicator } from './tab-indicator';
export { Tabs, TabsContent, TabsList, TabsTrigger } from './tabs';
export { getTextDirectionClass } from './text-direction';
export { Textarea } from './textarea';
export { type ThemeMode, ThemeRoot, useTheme } from './theme';
export { Toaster, toast } from './toaster';
export { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from './tooltip';
export { useCopyToClipboard } from './use-copy-to-clipboard';
export { useWheelZoom } from './use-wheel-zoom';
export { Wordmark } from './wordmark';
export { WorkingIndicator } from './working-indicator';
