// Every control exists once, here.

export { default as Avatar } from "./Avatar.vue";
export { default as Button } from "./Button.vue";
export { default as Cover } from "./Cover.vue";
export { default as Dialog } from "./Dialog.vue";
export { default as EmptyState } from "./EmptyState.vue";
export { default as Failed } from "./Failed.vue";
export { default as FormDialog } from "./FormDialog.vue";
export { default as Icon } from "./Icon.vue";
export { default as IconButton } from "./IconButton.vue";
export { default as ListRow } from "./ListRow.vue";
export { default as Logo } from "./Logo.vue";
export { default as Page } from "./Page.vue";
export { default as Popover } from "./Popover.vue";
export { default as Poster } from "./Poster.vue";
export { default as QrCode } from "./QrCode.vue";
export { default as Select } from "./Select.vue";
export { default as Skeleton } from "./Skeleton.vue";
export { default as Slider } from "./Slider.vue";
export { default as Stars } from "./Stars.vue";
export { default as Switch } from "./Switch.vue";
export { default as Tabs } from "./Tabs.vue";
export { default as TextArea } from "./TextArea.vue";
export { default as TextField } from "./TextField.vue";
export { default as Toast } from "./Toast.vue";
export { default as VirtualGrid } from "./VirtualGrid.vue";
export { closeMenu, openMenu, type MenuEntry, type MenuItem } from "./menu";
export { vTip } from "./tip";
