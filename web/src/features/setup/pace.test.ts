import { expect, test } from "vitest";
import { nextShown } from "./pace";

test("the bar waits for the installation and never goes back", () => {
    expect(nextShown(90, 60_000, 10_000, 100)).toBeCloseTo(96);
    expect(nextShown(90, 60_000, 10_000, null)).toBeCloseTo(100);
    expect(nextShown(50, 60_000, 33, 15)).toBe(50);
    expect(nextShown(0, 2750, 10_000, null)).toBeCloseTo(50);
});
