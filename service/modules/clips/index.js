// Stands in for the service's page of the clips.
(() => {
    const { h } = window.Vue;
    const { Page } = window.__pexlo.components;

    window.PexloModule_clips = { Page: { setup: () => () => h(Page, { title: "Clips" }) } };
})();
