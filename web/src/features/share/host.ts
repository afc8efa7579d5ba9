import { captureReport } from "./report";

export const members = {
    captureReport,
    screen: { share: async (options?: { qhd?: boolean }) => (await import("./shareScreen")).shareScreen(options) },
};
