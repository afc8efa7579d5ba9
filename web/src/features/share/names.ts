/** The screen preferences that the picker offers too, by the names that they have in both places. */
export const SCREEN_CHOICES = {
    leaveVoiceOut: "Leave voices out",
    followClicks: "Follow my clicks",
    compatible: "Compatible capture",
    stats: "Show statistics",
};
