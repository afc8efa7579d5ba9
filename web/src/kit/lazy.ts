import type { Directive } from "vue";

/** Loads a picture once it comes near. The engine keeps whatever holds one that never did: that one is given up at the end. */
export const vLazy: Directive<HTMLImageElement> = {
    created: (picture) => void (picture.loading = "lazy"),
    beforeUnmount(picture) {
        if (!picture.complete) picture.removeAttribute("src");
    },
};
