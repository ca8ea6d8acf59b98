setTimeout(() => document.body.append("Here at last"), 300);
