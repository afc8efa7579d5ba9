// Stands in for the service's page of the communities.
(() => {
    const { h } = window.Vue;
    const { Page } = window.__pexlo.components;

    window.PexloModule_community = { Page: { setup: () => () => h(Page, { title: "Servers" }) } };
})();
