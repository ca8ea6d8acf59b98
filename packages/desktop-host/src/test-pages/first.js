// The page's first script: what does it find?
window.found = typeof window.quillmere;
