// Stands in for the service's page of the password vault.
(() => {
    const { h } = window.Vue;
    const { Page } = window.__pexlo.components;

    window.PexloModule_vault = { Page: { setup: () => () => h(Page, { title: "Vault" }) } };
})();
