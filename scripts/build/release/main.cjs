require("./server.js").main()
